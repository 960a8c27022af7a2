import { expect, it } from 'vitest';
import { BUNDLE_CAP_BYTES, buildBundle, stringifyBundleForExport, WINDOW_MS } from './diagnosticsBundle.ts';
import { aLogsFolder } from './testing/aLogsFolder.ts';

const NOW = Date.parse('2026-03-10T12:00:00Z');

const build = (files: Record<string, unknown[]>, options = {}) =>
  buildBundle({ logsDir: aLogsFolder(files), now: () => NOW, ...options });

it('holds two days of each log, the older generation first', async () => {
  const at = (ts: number) => ({ ts, evt: 'a' });
  const bundle = await build({
    'app-errors.jsonl.1': [at(NOW - WINDOW_MS - 1), at(NOW - WINDOW_MS), '{"ts":17'],
    'app-errors.jsonl': ['null', { evt: 'without a time' }, at(NOW), '{"torn'],
  });
  expect(bundle.logs).toEqual({
    app_errors: [at(NOW - WINDOW_MS), at(NOW)],
    task_inference: [],
    auth_events: [],
  });
  expect(bundle.skipped_lines).toEqual({ app_errors: 2, task_inference: 0, auth_events: 0 });
});

it('is written even when the counts of repeated errors are not', async () => {
  const flushSuppressed = () => Promise.reject(new Error('disk full'));
  const options = { testerText: 'x'.repeat(6000), appErrorsLogger: { flushSuppressed }, logsDir: '/nowhere' };
  expect(await build({}, options)).toMatchObject({
    tester_text: 'x'.repeat(5000),
    snapshot: null,
    logs: { app_errors: [], task_inference: [], auth_events: [] },
  });
});

it('gives up its oldest records to stay within the size', async () => {
  const aRecord = { ts: NOW, fill: 'é'.repeat(300) };
  const recordBytes = Buffer.byteLength(JSON.stringify(aRecord)) + 1;
  const tooMany = Math.ceil(BUNDLE_CAP_BYTES / recordBytes);
  const files = (count: number) => ({
    'app-errors.jsonl': Array(80).fill(aRecord),
    'auth-events.jsonl': Array(count - 80).fill(aRecord),
  });
  const sizes = async (count: number) => {
    const { logs, truncated } = await build(files(count));
    return [logs.app_errors.length, logs.auth_events.length, truncated];
  };
  expect(await sizes(tooMany - 5)).toEqual([80, tooMany - 85, undefined]);
  // Where two logs are equally old, the errors go first, fifty at once.
  expect(await sizes(tooMany)).toEqual([30, tooMany - 80, true]);
  expect(await sizes(tooMany + 60)).toEqual([0, tooMany - 20, true]);
});

it('is exported with a record on each line, and reads back the same', async () => {
  const first = { ts: NOW, evt: 'a' };
  const bundle = await build({ 'auth-events.jsonl': [first, { ts: NOW, evt: 'b' }] });
  const text = stringifyBundleForExport(bundle);
  expect(JSON.parse(text)).toEqual(bundle);
  expect(text.slice(text.indexOf('  "logs"'))).toBe(`  "logs": {
    "app_errors": [],
    "task_inference": [],
    "auth_events": [
      ${JSON.stringify(first)},
      ${JSON.stringify({ ts: NOW, evt: 'b' })}
    ]
  }
}
`);
});
