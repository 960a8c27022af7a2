import { useState } from 'react';
import { Button, Select, TextField } from '../../../../ui/kit/index.ts';
import type { DesktopApplication, ReadFault } from '../../scriptedDesktop.ts';
import { Section } from './Section.tsx';
import { act } from './useControl.ts';

const FAULTS: { value: ReadFault; label: string }[] = [
  { value: 'none', label: 'Reading works' },
  { value: 'hangs', label: 'Reading hangs' },
  { value: 'throws', label: 'Reading fails' },
  { value: 'malformed', label: 'Reading gives nonsense' },
  { value: 'huge', label: 'Reading gives far too much' },
];

/** Conversations and notes in the application in front, and how often Workmosaic has looked at them. */
export function Writing({ application }: { application: DesktopApplication }) {
  const { name: app, timesRead = 0, readFault = 'none' } = application;
  const reads = timesRead === 1 ? 'once' : `${timesRead} times`;
  return (
    <Section title={`Writing in ${app}`} note={timesRead === 0 ? 'Never read' : `Read ${reads}`}>
      <Line
        label="Conversation or note"
        placeholder="launch-plan"
        action="Open"
        onSubmit={(name) => act({ do: 'open', conversation: { app, name } })}
      />
      <Line
        label="What the person writes"
        placeholder="Let's ship on Thursday"
        action="Write"
        onSubmit={(line) => act({ do: 'write', line })}
      />
      <Line
        label="What comes in"
        placeholder="Mara: Thursday works for me"
        action="Receive"
        onSubmit={(line) => act({ do: 'receive', line })}
      />
      <Select
        label="How its window answers"
        className="self-start"
        value={readFault}
        options={FAULTS}
        onChange={(fault) => act({ do: 'change', application: { name: app, readFault: fault } })}
      />
    </Section>
  );
}

function Line(props: {
  label: string;
  placeholder: string;
  action: string;
  onSubmit: (text: string) => void;
}) {
  const [text, setText] = useState('');
  return (
    <form
      className="grid grid-cols-[minmax(0,1fr)_6rem] items-end gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        props.onSubmit(text.trim());
        setText('');
      }}
    >
      <TextField
        label={props.label}
        placeholder={props.placeholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <Button type="submit" className="h-9" disabled={text.trim() === ''}>
        {props.action}
      </Button>
    </form>
  );
}
