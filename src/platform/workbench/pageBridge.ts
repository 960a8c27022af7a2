import type { BridgeTransport } from '../../bridge/createDesktopApi.ts';
import { createDesktopApi } from '../../bridge/createDesktopApi.ts';
import { type FromPage, RECEIVE_FUNCTION, SEND_BINDING, type ToPage } from './messages.ts';
import { decode, encode } from './wire.ts';

/**
 * Runs before a page's own scripts, in every frame. The frame of a foreign page gets nothing, not even the
 * binding through which the bridge speaks.
 */
export function install(platform: BridgeTransport['platform'], ownOrigin: string): void {
  const global = globalThis as unknown as Record<string, unknown>;
  const sendText = global[SEND_BINDING] as ((text: string) => void) | undefined;
  delete global[SEND_BINDING];
  if (!sendText || location.origin !== ownOrigin || window.top !== window) return;

  const send = (message: FromPage) => sendText(encode(message));
  global.desktopAPI = createDesktopApi(connect(platform, send));
  reportTheWindow(send);
  keepBrowserShortcutsOut(send);
  handNewWindowsOver(send);
}

function connect(platform: BridgeTransport['platform'], send: (message: FromPage) => void): BridgeTransport {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  let lastId = 0;

  const receive = (text: string) => {
    const message = decode(text) as ToPage;
    if (message.kind === 'push') {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) listener(message.payload);
      return;
    }
    const asked = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === 'answer') asked?.resolve(message.value);
    else asked?.reject(new Error(message.message));
  };
  Object.defineProperty(globalThis, RECEIVE_FUNCTION, { value: receive });

  return {
    platform,
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        waiting.set(id, { resolve, reject });
        send({ kind: 'ask', id, channel, args });
      }),
    send: (channel, ...args) => send({ kind: 'tell', channel, args }),
    on(channel, listener) {
      const ofChannel = listeners.get(channel) ?? new Set();
      listeners.set(channel, ofChannel.add(listener));
      return () => void ofChannel.delete(listener);
    },
  };
}

function reportTheWindow(send: (message: FromPage) => void): void {
  const reportPlace = () => {
    const area = screen as Screen & { availLeft?: number; availTop?: number };
    send({
      kind: 'place',
      innerWidth,
      innerHeight,
      outerWidth,
      screen: {
        width: screen.width,
        height: screen.height,
        availableX: area.availLeft ?? 0,
        availableY: area.availTop ?? 0,
        availableWidth: screen.availWidth,
        availableHeight: screen.availHeight,
        scaleFactor: devicePixelRatio,
      },
    });
  };
  reportPlace();
  addEventListener('resize', reportPlace);
  addEventListener('focus', () => send({ kind: 'focus', focused: true }));
  addEventListener('blur', () => send({ kind: 'focus', focused: false }));

  document.addEventListener('visibilitychange', () => send({ kind: 'seen', seen: !document.hidden }));

  const dark = matchMedia('(prefers-color-scheme: dark)');
  const reportDark = () => send({ kind: 'prefersDark', prefersDark: dark.matches });
  reportDark();
  dark.addEventListener('change', reportDark);

  new PerformanceObserver((list, observer) => {
    const paint = list.getEntriesByName('first-contentful-paint')[0];
    if (!paint) return;
    observer.disconnect();
    send({ kind: 'painted', atMs: performance.timeOrigin + paint.startTime });
  }).observe({ type: 'paint', buffered: true });
}

/** Keys that act on text stay the page's; every other combination belongs to the program, as in any window. */
const textKeys = /^([acvxyz]|arrow.*|backspace|delete|home|end|enter|tab| )$/;

function keepBrowserShortcutsOut(send: (message: FromPage) => void): void {
  addEventListener('keydown', (event) => {
    const { key, ctrlKey: control, metaKey: meta, shiftKey: shift, altKey: alt } = event;
    const isFunctionKey = /^F\d+$/.test(key);
    const writesCharacter = event.getModifierState('AltGraph') || (alt && !control && !meta);
    if (!isFunctionKey && (writesCharacter || !(control || meta))) return;
    if (!textKeys.test(key.toLowerCase())) event.preventDefault();
    send({ kind: 'key', key, control, meta, shift, alt });
  });
}

/** No page opens a window of its own; the program decides what becomes of the address. */
function handNewWindowsOver(send: (message: FromPage) => void): void {
  const handOver = (url: string) => send({ kind: 'newWindow', url });
  window.open = (url) => {
    if (url) handOver(new URL(url, location.href).href);
    return null;
  };
  const onLink = (event: MouseEvent) => {
    const link = (event.target as Element | null)?.closest?.('a[href]') as HTMLAnchorElement | null;
    if (!link) return;
    const wantsWindow =
      event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || link.target === '_blank';
    if (!wantsWindow || event.defaultPrevented) return;
    event.preventDefault();
    handOver(link.href);
  };
  addEventListener('click', onLink);
  addEventListener('auxclick', onLink);
}
