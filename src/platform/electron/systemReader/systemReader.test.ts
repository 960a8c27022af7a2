import { ONE_HOUR_MS } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { createNativeReaders } from '../../../sensing/index.ts';
import { JumpingClock } from '../../../utils/testing/jumpingClock.ts';
import type { UtilityProcess } from '../../platform.ts';
import type { SystemQuestion } from './systemCalls.ts';
import { createSystemReader } from './systemReader.ts';

const TEAMS = {
  pid: 8,
  bundleId: '',
  name: 'Microsoft Teams',
  responsiblePid: 7,
  responsibleName: 'Microsoft Teams',
};

it.each(['ends', 'hangs'])(
  'goes without its process when that %s, and replaces it ever more rarely',
  async (fault) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const clock = new JumpingClock(0);
    let isWell = true;
    const startedAt: number[] = [];
    const fork = (): UtilityProcess => {
      startedAt.push(clock.now() / 1000);
      let answer = (_message: unknown) => {};
      let end = (_code: number) => {};
      return {
        post(message) {
          const [id, call, about] = message as SystemQuestion;
          if (isWell) answer([id, call === 'windowTitle' ? `Window of ${about}` : [TEAMS], null]);
          else if (fault === 'ends') end(11);
        },
        onMessage(listener) {
          answer = (message) => queueMicrotask(() => listener(message));
          return () => undefined;
        },
        onExit(listener) {
          end = (code) => queueMicrotask(() => listener(code));
          return () => undefined;
        },
        kill: () => end(15),
      };
    };
    const { windows, audio } = createSystemReader(fork, clock);
    const { axHelper, audioPresence } = createNativeReaders({
      os: 'darwin',
      addons: { load: (folder) => ({ 'ax-helper': windows, 'audio-presence': audio })[folder as string] },
    });
    /** What is known after some polls. */
    const look = async (polls: number) => {
      for (let poll = 0; poll < polls; poll++) {
        audioPresence.micHolders();
        audioPresence.isAppAudible(7);
        await clock.advanceTo(clock.now() + 5000);
      }
      const title = axHelper.getFocusedWindowTitle(7);
      await clock.advanceTo(clock.now() + 3000);
      return [(await title).title, audioPresence.micHolders().length, audioPresence.isAppAudible(7)];
    };
    expect(startedAt).toEqual([]);
    expect(await look(1)).toEqual(['Window of 7', 1, true]);
    isWell = false;
    expect(await look(360)).toEqual(['', 0, false]);
    expect(startedAt).toHaveLength(4);
    isWell = true;
    await clock.advanceTo(clock.now() + 3 * ONE_HOUR_MS);
    expect(await look(1)).toEqual(['Window of 7', 1, true]);

    await clock.advanceTo(clock.now() + 2 * ONE_HOUR_MS);
    isWell = false;
    await look(1);
    isWell = true;
    expect(await look(3)).toEqual(['Window of 7', 1, true]);
    expect(log.mock.calls.filter(([text]) => text.startsWith('[DESKTOP]'))).toHaveLength(1);
  },
);
