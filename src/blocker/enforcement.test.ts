import type { Settings } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import type { Verdict } from '../bridge/channels/blocking.ts';
import { testManager } from '../settings/testing/testManager.ts';
import { createEnforcement } from './enforcement.ts';

interface Case {
  when: string;
  verdict?: Partial<Verdict>;
  settings?: Partial<Settings>;
  isUnseen?: boolean;
  hasNotices?: boolean;
  effects: string;
}

const friendly = { blocker_mode: 'friendly' } as const;

it.each<Case>([
  { when: 'it depends', verdict: { label: 'depends' }, effects: '' },
  { when: 'strict', effects: 'record count cover' },
  { when: 'listed', verdict: { classification_type: 'static_block' }, effects: 'record count quit notice' },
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
])('$when: $effects', async ({ verdict, settings, isUnseen = false, hasNotices = true, effects }) => {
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
    appKiller: { quitOrKillApp: async () => happened.push('quit') > 0 },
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
  await Promise.resolve();
  expect(happened.join(' ')).toBe(effects);
});
