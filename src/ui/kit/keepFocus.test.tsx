import { act, cleanup, render, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactNode, useState } from 'react';
import { beforeEach, expect, it } from 'vitest';
import { Button, ConfirmDialog, keepFocus, Menu, TooltipArea } from './index.ts';

beforeEach(() => {
  const stop = keepFocus();
  return () => {
    cleanup();
    stop();
  };
});

/** Each entry is removed at once, or after a question. */
function List({ asks = false }) {
  const [entries, setEntries] = useState(['one', 'two', 'three']);
  const [asked, ask] = useState<string>();
  const remove = (entry?: string) => setEntries(entries.filter((each) => each !== entry));
  return (
    <TooltipArea>
      <input aria-label="New entry" />
      <ul>
        {entries.map((entry) => (
          <li key={entry}>
            <a href="#/">{entry}</a>
            <Button onClick={() => (asks ? ask(entry) : remove(entry))}>Remove {entry}</Button>
          </li>
        ))}
      </ul>
      {asked && (
        <ConfirmDialog
          title="Remove it?"
          question=""
          confirmLabel="Yes"
          onConfirm={() => remove(asked)}
          onClose={() => ask(undefined)}
        />
      )}
    </TooltipArea>
  );
}

function Pill() {
  const [isPaused, setPaused] = useState(false);
  return isPaused ? (
    <div>
      <Button onClick={() => setPaused(false)}>Resume</Button>
    </div>
  ) : (
    <Menu
      trigger={<Button>Pause</Button>}
      entries={[{ label: '1 hour', onSelect: () => void Promise.resolve().then(() => setPaused(true)) }]}
    />
  );
}

const focused = () => {
  const holder = document.activeElement;
  return holder === document.body ? 'nothing' : (holder?.getAttribute('aria-label') ?? holder?.textContent);
};

it.each<{ from: string; in: () => ReactNode; steps: [keys: string, focused: string][] }>([
  {
    from: 'Remove two',
    in: () => <List />,
    steps: [
      ['{Enter}', 'Remove three'],
      ['{Enter}', 'Remove one'],
      ['{Enter}', 'New entry'],
    ],
  },
  {
    from: 'Remove two',
    in: () => <List asks />,
    steps: [
      ['{Enter}', 'Remove it?'],
      ['{Tab}{Tab}{Enter}', 'Remove three'],
    ],
  },
  {
    from: 'Pause',
    in: () => <Pill />,
    steps: [
      ['{Enter}', '1 hour'],
      ['{Enter}', 'Resume'],
      ['{Enter}', 'Pause'],
    ],
  },
])('keeps the focus near $from when that goes away', async ({ from, in: draw, steps }) => {
  const { getByText } = render(draw());
  act(() => getByText(from).focus());
  for (const [keys, expected] of steps) {
    await userEvent.keyboard(keys);
    await waitFor(() => expect(focused()).toContain(expected));
  }
});
