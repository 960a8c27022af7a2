import { act, render } from '@testing-library/react';
import { useState } from 'react';
import { expect, it, onTestFinished } from 'vitest';
import { Button, dropStrayPresses } from './index.ts';

/** As a browser reports the mouse. Each press is that of a double click if it comes right after another. */
function press(element: Element, clientX = 100): void {
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
    const event = new PointerEvent(type, {
      bubbles: true,
      cancelable: true,
      clientX,
      clientY: 100,
      detail: 1,
    });
    Object.defineProperty(event, 'isTrusted', { value: true });
    act(() => void element.dispatchEvent(event));
  }
}

function List() {
  const [entries, setEntries] = useState(['one', 'two', 'three', 'four']);
  return entries.map((entry) => (
    <Button key={entry} onClick={() => setEntries((all) => all.filter((each) => each !== entry))}>
      {entry}
    </Button>
  ));
}

it('removes one entry of a list by a double click, and goes on with the next press elsewhere', () => {
  onTestFinished(dropStrayPresses());
  const { container, getByText } = render(<List />);
  press(getByText('one'));
  press(getByText('two'));
  expect(container.textContent).toBe('twothreefour');
  press(getByText('four'), 200);
  act(() => getByText('three').click());
  expect(container.textContent).toBe('two');
});
