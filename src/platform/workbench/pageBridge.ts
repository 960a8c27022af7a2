import type { BridgeTransport } from '../../bridge/createDesktopApi.ts';
import { createDesktopApi } from '../../bridge/createDesktopApi.ts';
import { CONNECT_FUNCTION, type FromPage, RECEIVE_FUNCTION, SEND_BINDING, type ToPage } from './messages.ts';
import { decode, encode } from './wire.ts';

/** The first script of the program's own pages. */
export function install(shown: Pick<BridgeTransport, 'platform' | 'pageValues'>): void {
  if (window.top !== window) return;
  const send = openLine();
  (globalThis as unknown as Record<string, unknown>).desktopAPI = createDesktopApi({
    ...shown,
    ...connect(send),
  });
  reportTheWindow(send);
  keepBrowserShortcutsOut(send);
  handNewWindowsOver(send);
  // A desktop window has no menu of a browser's. Last, so that the page's own menus have had their turn.
  addEventListener('contextmenu', (event) => event.preventDefault());
}

/** The first page loads while the program still starts: what it says waits until its window is there. */
function openLine(): (message: FromPage) => void {
  const global = globalThis as unknown as Record<string, unknown>;
  const unsent: string[] = [];
  let sendText: ((text: string) => void) | undefined;
  const listen = () => {
    sendText ??= global[SEND_BINDING] as typeof sendText;
    delete global[SEND_BINDING];
    if (sendText) for (const text of unsent.splice(0)) sendText(text);
  };
  Object.defineProperty(globalThis, CONNECT_FUNCTION, { value: listen });
  listen();
  return (message) => {
    if (sendText) sendText(encode(message));
    else unsent.push(encode(message));
  };
}

function connect(send: (message: FromPage) => void): Pick<BridgeTransport, 'invoke' | 'send' | 'on'> {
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
