import { useState } from 'react';
import { Button, TextField } from '../../../../ui/kit/index.ts';
import type { ControlState, TrayEntry } from '../controlState.ts';
import { Section } from './Section.tsx';
import { act } from './useControl.ts';

const timeOf = (atMs: number) =>
  new Date(atMs).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });

/** The program's icon in the menu bar or taskbar, with its menu open. */
export function MenuBar({ tray }: { tray: ControlState['tray'] }) {
  return (
    <Section title="Menu of its icon" note={tray.toolTip}>
      {tray.items.length === 0 ? (
        <p className="text-faint">The program has no icon yet.</p>
      ) : (
        <div className="rounded-card border border-line bg-float p-1">
          <Entries items={tray.items} path={[]} />
        </div>
      )}
      <Button onClick={() => act({ do: 'openProgram' })}>Click the program itself</Button>
    </Section>
  );
}

function Entries({ items, path }: { items: TrayEntry[]; path: number[] }) {
  return (
    <ul>
      {items.map(({ label, enabled, items: inner }, at) => {
        const own = [...path, at];
        // A menu's order is fixed while it shows, and separators have nothing else to be told by.
        const key = `${at} ${label}`;
        if (label === '') return <li key={key} aria-hidden className="my-1 border-line border-t" />;
        if (inner) {
          return (
            <li key={key}>
              <span className="flex h-7 items-center px-2 text-faint">{label}</span>
              <div className="pl-3">
                <Entries items={inner} path={own} />
              </div>
            </li>
          );
        }
        return (
          <li key={key}>
            <button
              type="button"
              disabled={!enabled}
              onClick={() => act({ do: 'tray', path: own })}
              className="flex h-7 w-full items-center rounded-control px-2 text-left hover:bg-hover disabled:text-faint disabled:hover:bg-transparent"
            >
              {label}
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/** The newest come first, and are seen without scrolling: they explain why an application has just closed. */
export function Notices({ notices }: { notices: ControlState['notices'] }) {
  return (
    <Section title="Notices" note={notices.length === 0 ? 'None so far.' : undefined}>
      <ul className="grid max-h-40 min-h-17 items-start gap-2 overflow-y-auto sm:grid-cols-2 lg:grid-cols-3">
        {notices.map(({ id, title, body, atMs, open }) => (
          <li key={id}>
            <button
              type="button"
              disabled={!open}
              onClick={() => act({ do: 'notice', id })}
              className="w-full rounded-card border border-line bg-float p-3 text-left hover:bg-hover disabled:opacity-60 disabled:hover:bg-float"
            >
              <span className="flex justify-between gap-3">
                <span className="font-medium">{title}</span>
                <span className="tabular text-12 text-soft">{timeOf(atMs)}</span>
              </span>
              <span className="text-soft">{body}</span>
            </button>
          </li>
        ))}
      </ul>
    </Section>
  );
}

/** Dialogs of the program. On a real computer they stand in front of everything, so they come first here. */
export function Questions({ questions }: { questions: ControlState['questions'] }) {
  return questions.map((question) => <Question key={question.id} question={question} />);
}

function Question({ question }: { question: ControlState['questions'][number] }) {
  const { id, title, message, detail, buttons } = question;
  const [path, setPath] = useState(question.path);
  return (
    <Section title={title || 'Workmosaic asks'}>
      <p className="font-medium">{message}</p>
      {detail && <p className="text-soft">{detail}</p>}
      {path !== undefined && (
        <TextField label="File" value={path} onChange={(event) => setPath(event.target.value)} />
      )}
      <div className="flex flex-wrap gap-2">
        {buttons.map((label, button) => (
          <Button
            key={label}
            look={button === 0 ? 'primary' : 'normal'}
            onClick={() => act({ do: 'answer', id, button, path })}
          >
            {label}
          </Button>
        ))}
      </div>
    </Section>
  );
}

const handedAs = {
  address: 'Opened in the browser',
  file: 'Opened',
  folder: 'Shown in its folder',
  copied: 'Copied',
};

export function HandedOut({ outside }: { outside: ControlState['outside'] }) {
  if (outside.length === 0) return null;
  return (
    <Section title="Handed to other programs">
      <ul className="flex flex-col gap-2">
        {outside.map(({ kind, text, atMs }) => (
          <li key={`${atMs} ${text}`} className="flex flex-col">
            <span className="flex justify-between gap-3 text-12 text-faint">
              {handedAs[kind]}
              <span className="tabular">{timeOf(atMs)}</span>
            </span>
            {kind === 'address' && /^https?:/.test(text) ? (
              <a
                href={text}
                target="_blank"
                rel="noreferrer"
                className="break-all text-accent hover:underline"
              >
                {text}
              </a>
            ) : (
              <span className="selectable break-all">{text}</span>
            )}
          </li>
        ))}
      </ul>
    </Section>
  );
}
