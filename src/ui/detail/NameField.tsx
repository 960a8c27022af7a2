import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { cleanName } from './corrections.ts';

/** Takes a new name in place of the old one: Enter gives it, Escape and going elsewhere keep the old one. */
export function NameField(props: {
  label: string;
  name: string;
  maxLength: number;
  onSubmit: (name: string) => void;
  onCancel: () => void;
}) {
  const { maxLength } = props;
  const [text, setText] = useState(props.name);
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    // While characters are being composed, both keys belong to the input method.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') props.onCancel();
    if (event.key !== 'Enter') return;
    event.preventDefault();
    const name = cleanName(text);
    if (!name || name === props.name) props.onCancel();
    else if (name.length <= maxLength) props.onSubmit(name);
  };
  return (
    <>
      <input
        ref={field}
        aria-label={props.label}
        data-takes-escape
        value={text}
        maxLength={maxLength}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
        onBlur={props.onCancel}
        className="selectable h-8 min-w-0 flex-1 rounded-control border border-line bg-ground px-2"
      />
      {text.length >= maxLength && (
        <span role="status" className="shrink-0 text-12 text-soft">
          At most {maxLength} characters
        </span>
      )}
    </>
  );
}
