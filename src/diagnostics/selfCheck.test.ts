import { expect, it } from 'vitest';
import { buildSelfCheck, type SelfCheckSources } from './selfCheck.ts';
import { aLogsFolder } from './testing/aLogsFolder.ts';

const NOW = Date.parse('2026-03-10T12:00:00Z');

const failing = (): never => {
  throw new Error('locked');
};

it('has every field when nothing of the program is there', () => {
  const nothing = buildSelfCheck({ now: () => NOW });
  expect(nothing).toMatchObject({
    generated_at: '2026-03-10T12:00:00.000Z',
    auth: { user_id: null, session_state: 'none', token_expires_in_sec: null, last_refresh: null },
    block_history: { local_rows: null, import_done_at: null, stats_cache_rows: null },
    timeline_read: { stats_cache_primed: null, sqlite_rows_by_day: null, sqlite_unsettled_by_day: null },
    extensions: { connected: [], last_handshake_ts: null },
    environment: { ax_permission: 'unknown', settings_version: null, task_inference_enabled: false },
    binder_drift: null,
    recent_errors: [],
  });
  expect(Object.values(nothing.pipeline)).toEqual(Array(9).fill(null));
});

it('names what could not be read and tells the rest', () => {
  const session = {
    access_token: 'a',
    refresh_token: 'b',
    expires_at: NOW / 1000 - 120,
    user: { id: 'ada' },
  };
  const countByLocalDate = () => ({ data: new Map(), unsettled: new Map(), error: { message: 'closed' } });
  const connection = { browser: 'Safari', connectedAt: 5, permissions: null };
  const sources = {
    authManager: { sessionState: 'dead', getSession: () => session },
    blockStore: { countAll: failing, getMeta: () => '2026-01-01' },
    taskEventStore: { countByLocalDate, filePath: '/nowhere' },
    localServer: {
      connectedExtensions: new Map([
        ['http_1', { ...connection, socketId: 'http_1' }],
        ['x', { ...connection, socketId: 'x', connectedAt: 9 }],
      ]),
      settingsVersion: 3,
    },
    settingsManager: { getSettings: failing },
    permissionManager: { hasAccessibilityPermission: () => false },
    build: { platform: 'darwin' },
    now: () => NOW,
  } as SelfCheckSources;
  const check = buildSelfCheck(sources);
  expect(check).toMatchObject({
    auth: { user_id: 'ada', session_state: 'dead', token_expires_in_sec: -120 },
    block_history: { local_rows: 'error', import_done_at: '2026-01-01' },
    timeline_read: {
      sqlite_rows_by_day: 'error',
      sqlite_unsettled_by_day: 'error',
      sqlite_file_bytes: null,
    },
    extensions: { connected: [{ transport: 'rest' }, { transport: 'socket' }], last_handshake_ts: 9 },
    environment: { timezone: 'error', ax_permission: 'denied', settings_version: 3 },
  });
  expect(buildSelfCheck({ ...sources, build: { platform: 'win32' } }).environment.ax_permission).toBe(
    'unknown',
  );
});

it('finds the newest refresh, labeling call and errors in the logs', () => {
  const errors = Array.from({ length: 25 }, (_, ts) => ({ ts, evt: 'failed' }));
  const logsDir = aLogsFolder({
    'auth-events.jsonl': [
      { ts: 1, evt: 'refresh_ok' },
      { evt: 'refresh_transient' },
      { ts: 3, evt: 'session_dead' },
    ],
    'task-inference.jsonl': [
      { ts: 4, evt: 'infer_response' },
      { ts: 5, evt: 'infer_error' },
      { ts: 6, evt: 'trigger' },
    ],
    'app-errors.jsonl': errors,
  });
  expect(buildSelfCheck({ logsDir })).toMatchObject({
    auth: { last_refresh: { evt: 'refresh_transient', ts: null } },
    pipeline: { last_infer_call: { ts: 5, ok: false } },
    recent_errors: errors.slice(-20),
  });
});
