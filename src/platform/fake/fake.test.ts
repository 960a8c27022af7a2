import type { MenuItem } from '../platform.ts';
import { type PlayedHost, platformContract } from '../testing/platform.contract.ts';
import { createFakePlatform } from './createFakePlatform.ts';
import type { FakeWindow } from './fakeWindow.ts';

platformContract(async (): Promise<PlayedHost> => {
  const fake = createFakePlatform();
  const itemsOf = (items: MenuItem[]): MenuItem[] =>
    items.flatMap((item) => (item.type === 'submenu' ? itemsOf(item.items) : [item]));
  return {
    platform: fake.platform,
    settle: async (window) => (window as FakeWindow).finishLoading(),
    page(shown) {
      const window = shown as FakeWindow;
      return {
        ask: fake.ask,
        tellTheme: async (isDark) => void fake.tell(window, 'theme:effectiveChanged', isDark),
        pushes: async () =>
          window.pushes.filter(([channel]) => channel === 'navigate-to').map(([, payload]) => payload),
        showsPicture: async (url) => (await fake.loadAsset(url)) !== null,
        goTo: async (url) => void window.request('navigate', { url }),
        openWindow: async (url) => window.emit('newWindow', { url }),
        crash: async () =>
          fake.emit('pageProcessGone', { window, reason: 'crashed', exitCode: 1, url: window.url() }),
      };
    },
    person: {
      clickTray(label) {
        for (const item of itemsOf(fake.state.menu)) {
          if (item.type !== 'separator' && item.type !== 'submenu' && item.label === label) item.click?.();
        }
      },
      clickNotice: (title) => fake.state.notices.find((notice) => notice.title === title)?.onClick?.(),
      answer(button, path) {
        fake.state.answerDialog = button;
        fake.state.savePath = path ?? null;
      },
      launchAgain: (argv) => fake.emit('secondLaunch', argv),
      openAddress: (url) => fake.emit('openUrl', url),
      lock: (on) => fake.desktop.setLocked(on),
      leave: (forSec) => fake.desktop.setAtKeyboard(false, { forSec }),
    },
    stop: async () => undefined,
  };
});
