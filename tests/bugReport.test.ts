import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { aRunningProgram } from './runningProgram.ts';

const REPORT = {
  tester_text: 'The timeline is empty\n\nIt was full at noon.',
  contact: 'ada@example.com',
  renderer_rows_by_day: { '2026-03-10': 7 },
  renderer_primed: true,
};

it('takes what a person reports to the backend, or into a file', async () => {
  const program = await aRunningProgram();
  const { ask, mainState, state, window } = program;
  const backend = process.env.SUPABASE_URL;
  const kept = async (page: string) =>
    (await fetch(`${backend}/${page}`, { headers: { accept: 'application/json' } })).json();

  const empty = await ask('diagnostics:submitReport', { ...REPORT, tester_text: '  \n' });
  expect(empty).toEqual({ success: false, error: 'Message is required' });
  const signedOut = await ask('diagnostics:submitReport', REPORT);
  await program.signUp('ada@example.com');
  const signedIn = await ask('diagnostics:submitReport', REPORT);
  const userId = mainState.services.authManager!.getCurrentUser()!.id;
  const pageCounts = { renderer_rows_by_day: REPORT.renderer_rows_by_day, renderer_primed: true };
  const reports = await kept('reports');
  expect(reports).toMatchObject([
    {
      user_id: userId,
      contact: REPORT.contact,
      tester_text: REPORT.tester_text,
      bundle: {
        tester_text: REPORT.tester_text,
        snapshot: {
          auth: { user_id: userId, session_state: 'live' },
          timeline_read: pageCounts,
          environment: { ax_permission: 'granted', task_inference_enabled: true },
        },
      },
    },
    { user_id: null, bundle: { snapshot: { auth: { session_state: 'none' } } } },
  ]);
  expect([signedIn, signedOut]).toEqual(
    reports.map(({ id }: { id: string }) => ({ success: true, report_id: id })),
  );
  expect(await (await fetch(`${backend}/reports`)).text()).toContain('It was full at noon.');

  const help = { topic: 'Other', subject: 'Invoice', message: 'Where is it?' };
  expect(await ask('support:sendHelpMessage', help)).toEqual({ success: true });
  expect(await kept('mails')).toMatchObject([{ subject: 'Other: Invoice' }]);
  vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(Response.json({ message: 'Maintenance' }));
  expect(await ask('support:sendHelpMessage', help)).toEqual({ error: 'send_failed' });

  // A port on which nobody listens.
  process.env.SUPABASE_URL = 'http://127.0.0.1:1';
  expect(await ask('diagnostics:submitReport', REPORT)).toEqual({
    success: false,
    error: 'Could not send. Try again, or use Export diagnostics.',
  });
  expect(await ask('diagnostics:exportReport', pageCounts)).toEqual({ success: false, canceled: true });
  const folder = mainState.platform.app.paths.userData;
  state.savePath = join(folder, 'from-the-dialog.json');
  expect(await ask('diagnostics:exportReport', pageCounts)).toEqual({ success: true, path: state.savePath });
  expect(JSON.parse(readFileSync(state.savePath, 'utf8')).snapshot.timeline_read).toMatchObject(pageCounts);

  // The way out when the window itself is broken.
  window.destroy();
  const fromTray = join(folder, 'from-the-tray.json');
  state.savePath = fromTray;
  const entry = state.menu.find((item) => 'label' in item && item.label === 'Export diagnostics…');
  (entry as { click(): void }).click();
  const exported = await vi.waitFor(() => JSON.parse(readFileSync(fromTray, 'utf8')));
  expect(exported.snapshot.timeline_read).toMatchObject({
    renderer_rows_by_day: null,
    renderer_primed: null,
  });
});
