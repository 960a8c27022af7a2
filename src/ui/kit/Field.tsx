import {
  type InputHTMLAttributes,
  type ReactNode,
  type Ref,
  type TextareaHTMLAttributes,
  useId,
} from 'react';
import { cx } from './cx.ts';

const box =
  'w-full rounded-control border border-line bg-ground px-3 text-text transition-colors duration-150 placeholder:text-faint hover:border-faint aria-invalid:border-bad disabled:opacity-60';

interface Labelled {
  label: string;
  /** Keeps the label for assistive technology, where the place makes it plain. */
  hideLabel?: boolean;
  hint?: ReactNode;
  /** The fault and its remedy. */
  error?: string | null;
}

function Frame({
  id,
  label,
  hideLabel,
  hint,
  error,
  children,
}: Labelled & { id: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1">
      <label htmlFor={id} className={hideLabel ? 'sr-only' : 'font-medium text-12 text-soft'}>
        {label}
      </label>
      {children}
      {(error || hint) && (
        <p
          id={`${id}-note`}
          role={error ? 'alert' : undefined}
          className={cx('text-12', error ? 'text-bad' : 'text-faint')}
        >
          {error || hint}
        </p>
      )}
    </div>
  );
}

/** The parts of a field that its frame needs, and what goes to the field itself. */
function useField<Rest extends { className?: string }>({
  label,
  hideLabel,
  hint,
  error,
  ...rest
}: Labelled & Rest) {
  const id = useId();
  return {
    frame: { id, label, hideLabel, hint, error },
    field: {
      ...rest,
      id,
      'aria-invalid': error ? true : undefined,
      'aria-describedby': error || hint ? `${id}-note` : undefined,
    },
  };
}

export function TextField(
  props: Labelled & InputHTMLAttributes<HTMLInputElement> & { ref?: Ref<HTMLInputElement> },
) {
  const { frame, field } = useField(props);
  return (
    <Frame {...frame}>
      <input {...field} className={cx(box, 'selectable h-9', props.className)} />
    </Frame>
  );
}

export function TextArea(
  props: Labelled & TextareaHTMLAttributes<HTMLTextAreaElement> & { ref?: Ref<HTMLTextAreaElement> },
) {
  const { frame, field } = useField(props);
  return (
    <Frame {...frame}>
      <textarea {...field} className={cx(box, 'selectable min-h-24 resize-none py-2', props.className)} />
    </Frame>
  );
}
