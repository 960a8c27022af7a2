import { expect, it } from 'vitest';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import { runningManager } from '../settings/testing/testManager.ts';
import { registerClassifierHandlers } from './classifierHandlers.ts';

it('keeps what applications are judged by, and for how long', async () => {
  const { manager } = await runningManager();
  const { platform, ask } = createFakePlatform();
  registerClassifierHandlers(platform.channels, {
    services: { settingsManager: manager, classifier: undefined },
  });
  const levelAfter = async (channel: string, value: unknown) => {
    await ask(channel, value);
    return ((await ask('classifier:getStatus')) as { ai_classification_level: string })
      .ai_classification_level;
  };
  expect([
    await levelAfter('classifier:setExperimentalAIEnabled', true),
    await levelAfter('classifier:setLevel', 'app_name'),
    await levelAfter('classifier:setLevel', 'all'),
    await levelAfter('classifier:setExperimentalAIEnabled', true),
    await levelAfter('classifier:setExperimentalAIEnabled', false),
  ]).toEqual(['app_name_title', 'app_name', 'app_name', 'app_name', 'off']);
  expect(manager.settings.experimental_ai_enabled).toBe(false);
  const minutes = [0, 5000].map((asked) => ask('classifier:setAICacheDuration', asked));
  expect(await Promise.all(minutes)).toEqual([1, 1440]);
});
