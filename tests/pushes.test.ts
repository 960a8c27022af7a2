import { expect, it, vi } from 'vitest';
import { startOnFake } from '../src/main/testing/startOnFake.ts';
import { OutcomeCapture } from '../src/outcomes/index.ts';
import { allOf, LIMIT_MS } from './recordedDays.ts';

it("lists the day's last push among what got done, though no pass was due before the list", {
  timeout: LIMIT_MS,
}, async () => {
  const { pushes, done } = await allOf({
    settings: { read_git_history: true, read_app_text_content: true },
    events: [
      { at: '00:00:00', input: true, focus: { app: 'Terminal', title: 'webapp' } },
      { at: '00:10:00', conversation: { app: 'Claude', name: 'Upload retries', lines: [] } },
      { at: '00:11:00', write: 'How should an upload be retried?' },
      { at: '00:15:00', focus: { app: 'Terminal' } },
      { at: '00:30:00', push: { repository: 'acme/webapp', commits: ['Retry the upload'] } },
      { at: '00:40:00', input: false, sleep: true },
      { day: 1, at: '00:00:00', sleep: false, input: true, focus: { app: 'Mail' } },
      { day: 1, at: '00:30:00', end: true },
    ],
  });
  expect(pushes).toMatchObject([
    {
      repo: 'github/acme/webapp',
      local_date: '2026-03-10',
      observed_coding_seconds: expect.closeTo(1500, -2),
    },
  ]);
  expect(done).toContainEqual(
    expect.objectContaining({ local_date: '2026-03-10', title: expect.stringContaining('Retry the upload') }),
  );
});

it('starts the rest of the program when the capture fails to start', async () => {
  vi.spyOn(OutcomeCapture.prototype, 'start').mockImplementation(() => {
    throw new Error('broken');
  });
  const { mainState, window } = await startOnFake();
  expect([mainState.services.workItems, window]).toEqual([expect.anything(), expect.anything()]);
});
