import type { Settings } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import type { Verdict } from '../bridge/channels/blocking.ts';
import { testManager } from '../settings/testing/testManager.ts';
import { untilIdle } from '../utils/testing/untilIdle.ts';
import { createEnforcement } from './enforcement.ts';

interface Case {
  when: string;
  verdict?: Partial<Verdict>;
  settings?: Partial<Settings>;
  isUnseen?: boolean;
  hasNotices?: boolean;
  isNewOpening?: boolean;
  effects: string;
}

const listed = { classification_type: 'static_block' } as const;
const friendly = { blocker_mode: 'friendly' } as const;

it.each<Case>([
  { when: 'it depends', verdict: { label: 'depends' }, effects: '' },
  { when: 'strict', effects: 'record count cover' },
  { when: 'listed', verdict: listed, effects: 'quit record count notice' },
  { when: 'listed, and in front again', verdict: listed, isNewOpening: false, effects: 'quit' },
  { when: 'friendly', settings: friendly, effects: 'record count notice' },
  {
    when: 'friendly without notices',
    settings: friendly,
    hasNotices: false,
    effects: 'record count notice cover',
  },
  { when: 'nobody opened the program', isUnseen: true, effects: 'record' },
  {
    when: 'told to from login on',
    isUnseen: true,
    settings: { enforce_blocking_when_closed: true },
    effects: 'record count cover',
  },
])('$when: $effects', async (given) => {
  const { verdict, settings, isUnseen = false, hasNotices = true, isNewOpening = true, effects } = given;
  const happened: string[] = [];
  const { manager } = testManager();
  Object.assign(manager.settings, settings);
  vi.spyOn(manager.commandRouter, 'dispatch').mockImplementation(
    async ({ type }) => void (type === 'BLOCK_FIRED' && happened.push('count')),
  );
  const enforce = createEnforcement({
    settingsManager: manager,
    analyticsManager: {
      recordDistraction() {
        happened.push('record');
        throw new Error('A record that fails holds nothing up');
      },
    },
    appKiller: {
      async quitOrKillApp() {
        happened.push('quit');
        return { isNewOpening, isRefused: false };
      },
    },
    commonNameOf: async (name) => name,
    now: () => 0,
    awaitsOpening: () => isUnseen,
    userId: () => null,
    mayBlock: () => true,
    showNotice(notice) {
      happened.push('notice');
      return hasNotices ? notice : null;
    },
    createBlockerWindow: () => happened.push('cover'),
  });
  enforce({ label: 'distract', confidence: 1, reason: '', appName: 'Chess', timestamp: 0, ...verdict });
  await untilIdle();
  expect(happened.join(' ')).toBe(effects);
});
