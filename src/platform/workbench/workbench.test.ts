import { expect, vi } from 'vitest';
import type { AppWindow } from '../platform.ts';
import { type PlayedHost, patience, platformContract } from '../testing/platform.contract.ts';
import { type TrayEntry, toTrayEntries } from './control/controlState.ts';
import { InstanceLock } from './instanceLock.ts';
import { startTestWorkbench } from './testing/startTestWorkbench.ts';
import type { WorkbenchWindow } from './window.ts';

function pathTo(label: string, items: TrayEntry[] = []): number[] {
  for (const [at, item] of items.entries()) {
    if (item.label === label) return [at];
    const inside = pathTo(label, item.items);
    if (inside.length > 0) return [at, ...inside];
  }
  return [];
}

/** Bytes cross from the page to the test as a marked list. */
const packBytes = '(_, value) => value instanceof Uint8Array ? { $bytes: [...value] } : value';
const unpackBytes = (_: string, value: { $bytes?: number[] } | null) =>
  value?.$bytes ? Uint8Array.from(value.$bytes) : value;

platformContract(async (): Promise<PlayedHost> => {
  const { workbench, dataFolder, stop } = await startTestWorkbench();
  const { platform, desk, desktop } = workbench;
  const text = (value: unknown) => JSON.stringify(value);

  return {
    platform,
    stop,
    settle: (window) => vi.waitFor(() => expect(window.isLoading()).toBe(false), patience),
    page(shown: AppWindow) {
      const window = shown as WorkbenchWindow;
      const evaluate = (expression: string) => window.evaluate(expression);
      return {
        async ask(channel, ...args) {
          const call = `desktopAPI.invoke(...${text([channel, ...args])})`;
          const answer = await evaluate(`${call}.then((value) => JSON.stringify(value, ${packBytes}))`);
          return JSON.parse(answer as string, unpackBytes);
        },
        tellTheme: async (isDark) =>
          void (await evaluate(`desktopAPI.theme.effectiveThemeChanged(${isDark})`)),
        pushes: async () =>
          (await evaluate(`(() => {
            if (!window.seen) desktopAPI.onNavigateTo((payload) => seen.push(payload));
            return (window.seen ??= []);
          })()`)) as unknown[],
        showsPicture: async (url) =>
          (await evaluate(`new Promise((resolve) => {
            const picture = new Image();
            picture.onload = () => resolve(true);
            picture.onerror = () => resolve(false);
            picture.src = ${text(url)};
          })`)) as boolean,
        goTo: async (url) => void (await evaluate(`location.href = ${text(url)}`)),
        openWindow: async (url) => void (await evaluate(`void open(${text(url)})`)),
        // A page that is gone never answers.
        crash: async () => void window.command('Page.crash').catch(() => undefined),
      };
    },
    person: {
      clickTray: (label) => desk.clickTray(pathTo(label, toTrayEntries(desk.trayMenu))),
      clickNotice: (title) => desk.clickNotice(desk.notices.find((notice) => notice.title === title)!.id),
      answer: (button, path) => desk.questions[0].answer(button, path),
      launchAgain: (argv) => void new InstanceLock(dataFolder).acquire(argv),
      openAddress: (url) => workbench.openAddress(url),
      lock: (on) => desktop.setLocked(on),
      leave: (forSec) => desktop.setAtKeyboard(false, { forSec }),
    },
  };
});
