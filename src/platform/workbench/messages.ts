/** The messages between a page's bridge and the workbench, as text of `wire.ts`. */
export type FromPage =
  | { kind: 'ask'; id: number; channel: string; args: unknown[] }
  | { kind: 'tell'; channel: string; args: unknown[] }
  | { kind: 'painted'; atMs: number }
  | { kind: 'place'; innerWidth: number; innerHeight: number; outerWidth: number; screen: ScreenFacts }
  | { kind: 'seen'; seen: boolean }
  | { kind: 'focus'; focused: boolean }
  | { kind: 'newWindow'; url: string }
  | { kind: 'prefersDark'; prefersDark: boolean }
  | { kind: 'key'; key: string; control: boolean; meta: boolean; shift: boolean; alt: boolean };

export type ToPage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'refusal'; id: number; message: string }
  | { kind: 'push'; channel: string; payload: unknown };

export interface ScreenFacts {
  width: number;
  height: number;
  availableX: number;
  availableY: number;
  availableWidth: number;
  availableHeight: number;
  scaleFactor: number;
}

/** Through this the page's bridge speaks; the bridge takes it out of the page's reach at once. */
export const SEND_BINDING = 'workmosaicSend';
/** Through this the workbench reaches the bridge. */
export const RECEIVE_FUNCTION = 'workmosaicReceive';
/** Tells a bridge that was there before its window that somebody listens now. */
export const CONNECT_FUNCTION = 'workmosaicConnect';
