import { X } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import { Button, Card, IconButton, TextField } from '../kit/index.ts';

/** For a change whose failure leaves the page as it was. */
export const logFailure = (what: string) => (error: unknown) => console.error(what, error);

interface SectionProps {
  title: string;
  tag?: ReactNode;
  description?: string;
  /** At the right edge of the heading. */
  control?: ReactNode;
  children?: ReactNode;
}

export function Section({ title, tag, description, control, children }: SectionProps) {
  return (
    <Card className="flex flex-col gap-3">
      <div className="flex items-center gap-6">
        <div className="min-w-0 flex-1">
          <div className="flex items-center gap-2">
            <h2 className="font-semibold">{title}</h2>
            {tag}
          </div>
          {description && <p className="mt-0.5 text-12 text-soft">{description}</p>}
        </div>
        {control}
      </div>
      {children}
    </Card>
  );
}

export function Tag({ children }: { children: ReactNode }) {
  return <span className="shrink-0 rounded-full border border-line px-2 text-11 text-soft">{children}</span>;
}

/** In place of a list that has no rows. */
export function ListNote({ children }: { children: ReactNode }) {
  return <p className="flex min-h-9 items-center text-faint">{children}</p>;
}

/** A row for a sentence, which may need several lines. */
export function SentenceItem(props: { removeLabel: string; onRemove: () => void; children: ReactNode }) {
  return (
    <li className="flex min-h-9 items-center gap-2 rounded-control py-1 pr-1 pl-2 hover:bg-hover">
      <span className="wrap-anywhere flex min-w-0 flex-1 flex-wrap items-center gap-x-2">
        {props.children}
      </span>
      <IconButton
        size="small"
        label={props.removeLabel}
        icon={<X />}
        className="hover:text-bad!"
        onClick={props.onRemove}
      />
    </li>
  );
}

interface AddSentenceProps {
  label: string;
  placeholder: string;
  error: string | null;
  onType: () => void;
  /** Answers whether it was added; else the text stays in the field. */
  onAdd: (text: string) => Promise<boolean>;
}

export function AddSentence({ label, placeholder, error, onType, onAdd }: AddSentenceProps) {
  const [text, setText] = useState('');
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (text.trim() && (await onAdd(text.trim()))) setText('');
  };
  return (
    <form onSubmit={submit} className="flex items-start gap-2">
      <div className="min-w-0 flex-1">
        <TextField
          label={label}
          hideLabel
          autoComplete="off"
          placeholder={placeholder}
          value={text}
          error={error}
          onChange={(event) => {
            setText(event.target.value);
            onType();
          }}
        />
      </div>
      <Button type="submit" className="h-9!">
        Add
      </Button>
    </form>
  );
}
