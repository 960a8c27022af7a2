import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type {
  ControlAction,
  ControlState,
  Usage,
} from '../../src/platform/workbench/control/controlState.ts';

/** Plays the computer of a program that runs on the workbench, as its control page at this address does. */
export function controlPageAt(url: string) {
  return {
    async waitFor(isReached: (state: ControlState) => boolean): Promise<ControlState> {
      const { body } = await fetch(`${url}state`);
      const events = Readable.fromWeb(body as ReadableStream);
      // The program's end shows as a broken stream.
      events.on('error', () => undefined);
      for await (const line of createInterface(events)) {
        const state = line.startsWith('data: ') ? (JSON.parse(line.slice(6)) as ControlState) : null;
        if (!state || !isReached(state)) continue;
        events.destroy();
        return state;
      }
      throw new Error('The program ended before it was that far');
    },
    act: async (action: ControlAction) =>
      void (await fetch(`${url}do`, { method: 'POST', body: JSON.stringify(action) })),
    /** The heading that a window shows; empty until its page has drawn one. */
    heading: async (windowId: number) => (await fetch(`${url}window-${windowId}/heading`)).text(),
    /** When the first block of the timeline was drawn; waits for it. */
    timelinePaintedAtMs: async (windowId: number) =>
      Number(await (await fetch(`${url}window-${windowId}/noted-paint`)).text()),
    usage: async () => (await (await fetch(`${url}usage`)).json()) as Usage,
  };
}
