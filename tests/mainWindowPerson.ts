import { vi } from 'vitest';
import type { WorkbenchWindow } from '../src/platform/workbench/window.ts';

/** What a person waits for before they give up, also on a computer that is busy with other things. */
const PATIENCE = { timeout: 60_000, interval: 50 };

/** Finds what can be pressed by its name, once it stands still and nothing lies over it. */
const PLACE_OF = `(name) => {
  const textOf = (element) => element.textContent.trim();
  const named = (element) => [
    element.getAttribute('aria-label'), element.title, textOf(element), ...[...(element.labels ?? [])].map(textOf),
  ];
  const found = [...document.querySelectorAll('button, a, [role], input, textarea, .block-title')].filter(
    (element) => named(element).includes(name) && !element.disabled,
  );
  for (const element of found) {
    element.scrollIntoView({ block: 'nearest' });
    const { x, y, width, height } = element.getBoundingClientRect();
    const middle = { x: x + width / 2, y: y + height / 2 };
    const hit = document.elementFromPoint(middle.x, middle.y);
    if (width > 0 && element.contains(hit)) return middle;
  }
  return null;
}`;

/** Somebody who looks at a window and uses its mouse and keyboard. */
export function aPerson(window: WorkbenchWindow) {
  const text = async () =>
    ((await window.evaluate('document.body.innerText')) as string).replaceAll('\u00a0', ' ');

  const see = (...wanted: string[]) =>
    vi.waitFor(async () => {
      const shown = await text();
      const missing = wanted.find((words) => !shown.includes(words));
      if (missing) throw new Error(`"${missing}" is not to be seen in:\n${shown}`);
    }, PATIENCE);

  const press = async (name: string) => {
    const place = await vi.waitFor(async () => {
      const found = (await window.evaluate(`(${PLACE_OF})(${JSON.stringify(name)})`)) as object | null;
      if (!found) throw new Error(`"${name}" can't be pressed in:\n${await text()}`);
      return found;
    }, PATIENCE);
    const mouse = (type: string) =>
      window.command('Input.dispatchMouseEvent', { type, ...place, button: 'left', clickCount: 1 });
    await mouse('mousePressed');
    await mouse('mouseReleased');
  };

  const write = (words: string) => window.command('Input.insertText', { text: words });
  return {
    text,
    see,
    press,
    async type(label: string, words: string) {
      await press(label);
      await write(words);
    },
    /** Into the field that has the focus, in place of what is selected there. */
    async enter(words: string) {
      await write(words);
      for (const type of ['keyDown', 'keyUp']) {
        await window.command('Input.dispatchKeyEvent', { type, key: 'Enter', code: 'Enter', text: '\r' });
      }
    },
    isDark: () => window.evaluate("document.documentElement.classList.contains('dark')"),
  };
}
