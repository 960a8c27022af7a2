import { afterEach, expect, it, vi } from 'vitest';
import { startOnFake } from '../main/testing/startOnFake.ts';
import { getAppErrorsLogger } from '../utils/appErrorsLogger.ts';

afterEach(() => void vi.unstubAllEnvs());

const REPORT = { tester_text: 'x'.repeat(6000), contact: 'y'.repeat(400) };

it('sends a report under the public key alone, cut to what the backend takes', async () => {
  const { ask } = await startOnFake();
  vi.stubEnv('SUPABASE_ANON_KEY', 'a.b.c');
  const fetch = vi.spyOn(globalThis, 'fetch');
  fetch.mockResolvedValueOnce(Response.json({ report_id: 'R-1' }));
  expect(await ask('diagnostics:submitReport', REPORT)).toEqual({ success: true, report_id: 'R-1' });
  const [url, { headers, body }] = fetch.mock.lastCall as unknown as [
    string,
    { headers: object; body: string },
  ];
  expect(url).toMatch(/\/functions\/v1\/submit-bug-report$/);
  expect(headers).toMatchObject({ apikey: 'a.b.c', Authorization: 'Bearer a.b.c' });
  const { bundle_gz_b64: _bundle, device_id: _id, ...sent } = JSON.parse(body);
  expect(sent).toEqual({ app_version: '1.0.0', tester_text: 'x'.repeat(5000), contact: 'y'.repeat(320) });
});

it('puts a key that is no token into no place of one', async () => {
  const { ask } = await startOnFake();
  vi.stubEnv('SUPABASE_ANON_KEY', 'sb_publishable_abc');
  const fetch = vi.spyOn(globalThis, 'fetch');
  fetch.mockResolvedValueOnce(Response.json({ report_id: 'R-1' }));
  await ask('diagnostics:submitReport', REPORT);
  const { headers } = fetch.mock.lastCall![1]!;
  expect(headers).toEqual({ 'Content-Type': 'application/json', apikey: 'sb_publishable_abc' });
});

it.each<[answer: Response | Error, error: string]>([
  [Response.json({ error: 'too large' }, { status: 413 }), 'too large'],
  [new Response('<html>', { status: 502 }), 'Upload failed (HTTP 502)'],
  [Response.json({}), 'Upload failed (HTTP 200)'],
  [new DOMException('', 'TimeoutError'), 'The upload timed out. Try again, or use Export diagnostics.'],
  [new Error('no route'), 'no route'],
])('tells why a report did not get through: %s', async (answer, error) => {
  const { ask } = await startOnFake();
  const fetch = vi.spyOn(globalThis, 'fetch');
  if (answer instanceof Response) fetch.mockResolvedValueOnce(answer);
  else fetch.mockRejectedValueOnce(answer);
  expect(await ask('diagnostics:submitReport', REPORT)).toEqual({ success: false, error });
});

it('takes from a page only counts by day', async () => {
  const { ask } = await startOnFake();
  const counts = async (renderer_rows_by_day: unknown) =>
    (await ask('diagnostics:selfCheck', { renderer_rows_by_day, renderer_primed: 'yes' })) as object;
  const days = Array.from({ length: 20 }, (_, day) => [`2026-03-${String(day + 1).padStart(2, '0')}`, day]);
  const sent = { 'no day': 1, ...Object.fromEntries(days), '2026-03-02': 'many' };
  const expected = Object.fromEntries(days.slice(0, 13).filter(([day]) => day !== '2026-03-02'));
  const merged = { renderer_rows_by_day: expected, renderer_primed: null };
  expect(await counts(sent)).toMatchObject({ timeline_read: merged });
  expect(await counts([3])).toMatchObject({ timeline_read: { renderer_rows_by_day: null } });
});

it('writes down the failures of pages that it knows', async () => {
  const { tell, window } = await startOnFake();
  const log = vi.spyOn(getAppErrorsLogger()!, 'log');
  const report = (evt: unknown, props?: unknown) => tell(window, 'diagnostics:logError', { evt, props });
  const fill = (bytes: number) => ({ a: 'é'.repeat((bytes - 8) / 2) });
  report('renderer_uncaught', fill(1024));
  report('renderer_live_poll_failed');
  report('renderer_uncaught', fill(1026));
  report('renderer_uncaught', ['a']);
  report('made_up', {});
  tell(window, 'diagnostics:logError');
  expect(log.mock.calls).toEqual([
    ['renderer_uncaught', fill(1024)],
    ['renderer_live_poll_failed', {}],
  ]);
});
