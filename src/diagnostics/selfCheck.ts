import { statSync } from 'node:fs';
import { join } from 'node:path';
import { orElse } from '@workmosaic/shared';
import type { AuthManager } from '../auth/index.ts';
import type { ConnectedExtension, Probed, SelfCheck } from '../bridge/channels/diagnostics.ts';
import type { LocalServer } from '../localServer/index.ts';
import type { PermissionManager } from '../sensing/index.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import type { BlockStore, SpanStore, StatsCache, TaskEventStore } from '../stats/index.ts';
import type { DriftProbe, WindowAssembler } from '../taskInference/index.ts';
import { resolveTimezone } from '../utils/dayInTz.ts';
import { type JsonlRecord, readTailEvents } from '../utils/jsonlTail.ts';
import { LOG_FILES } from './diagnosticsBundle.ts';

export const TAIL_PROBE_CAP_BYTES = 2 * 1024 * 1024;
export const RECENT_ERRORS_COUNT = 20;
const DAYS_COUNTED = 7;

/** The key under which the block store notes when it imported the blocks of an earlier version. */
const IMPORT_STAMP = 'import_v1_done';

type Maybe<Service> = Service | null | undefined;

/** The services to check. All are optional, because the check matters most when some of them have failed to start. */
export interface SelfCheckSources {
  authManager?: Maybe<Pick<AuthManager, 'getSession' | 'sessionState'>>;
  statsCache?: Maybe<Pick<StatsCache, 'getSnapshot' | 'isPrimed'>>;
  blockStore?: Maybe<Pick<BlockStore, 'countAll' | 'getMeta'>>;
  taskEventStore?: Maybe<Pick<TaskEventStore, 'countByLocalDate' | 'filePath'>>;
  spanStore?: Maybe<Pick<SpanStore, 'diagCounters' | 'filePath'>>;
  assembler?: Maybe<
    Pick<
      WindowAssembler,
      'unclusteredBacklog' | 'surfaceMapEntries' | 'watermarkAgeSec' | 'running' | 'inferTaskClient'
    >
  >;
  /** The assembler's own by default. */
  inferTaskClient?: Maybe<Pick<WindowAssembler['inferTaskClient'], 'callsToday' | 'circuitBreakerUntil'>>;
  localServer?: Maybe<Pick<LocalServer, 'connectedExtensions' | 'settingsVersion'>>;
  settingsManager?: Maybe<Pick<DesktopSettingsManager, 'getSettings'>>;
  permissionManager?: Maybe<Pick<PermissionManager, 'hasAccessibilityPermission'>>;
  driftProbe?: Maybe<Pick<DriftProbe, 'getLastResults'>>;
  build?: Partial<Record<'appVersion' | 'platform' | 'osVersion' | 'deviceId', string | null>>;
  logsDir?: string | null;
  now?: () => number;
}

/**
 * Reads each field by itself, so that one broken service never hides the others. Nothing here waits, asks the
 * network or reads a whole ledger. The result isn't scrubbed, but the bundle that it becomes part of is.
 */
export function buildSelfCheck(sources: SelfCheckSources = {}): SelfCheck {
  const { authManager, statsCache, blockStore, localServer, settingsManager, build = {} } = sources;
  const now = sources.now ?? Date.now;
  const session = orElse(() => authManager?.getSession(), null);
  const userId = session?.user?.id ?? null;
  const readLog = (name: keyof typeof LOG_FILES): JsonlRecord[] => {
    if (!sources.logsDir) return [];
    const filePath = join(sources.logsDir, LOG_FILES[name]);
    return readTailEvents(filePath, { capBytes: TAIL_PROBE_CAP_BYTES }).events.filter(Boolean);
  };

  return {
    generated_at: new Date(now()).toISOString(),
    build: {
      app_version: build.appVersion ?? null,
      platform: build.platform ?? null,
      os_version: build.osVersion ?? null,
      device_id: build.deviceId ?? null,
    },
    auth: {
      user_id: userId,
      session_state: valueOrError(() => sessionStates[authManager?.sessionState ?? 'none']),
      token_expires_in_sec: probe(() => {
        const expiresAt = session?.expires_at;
        return typeof expiresAt === 'number' ? Math.round(expiresAt - now() / 1000) : null;
      }),
      last_refresh: probe(() => lastRefresh(readLog('auth_events'))),
    },
    block_history: {
      local_rows: probe(() => blockStore && dataOf(blockStore.countAll())),
      import_done_at: probe(() => blockStore?.getMeta(IMPORT_STAMP)),
      stats_cache_rows: probe(() => statsCache?.getSnapshot().blockEvents.length),
    },
    timeline_read: {
      stats_cache_primed: probe(() => statsCache?.isPrimed),
      stats_cache_task_rows: probe(() => statsCache?.getSnapshot().taskEvents.length),
      ...storedDays(sources.taskEventStore, userId),
      renderer_rows_by_day: null,
      renderer_primed: null,
      sqlite_file_bytes: probe(() => fileSize(sources.taskEventStore?.filePath)),
    },
    pipeline: checkPipeline(sources, readLog),
    extensions: {
      connected: valueOrError(() => connectedExtensions(localServer)),
      last_handshake_ts: probe(() => {
        const times = connectedExtensions(localServer).map(({ connected_at }) => connected_at);
        return times.length > 0 ? Math.max(...times) : null;
      }),
    },
    environment: {
      timezone: probe(() => resolveTimezone(settingsManager?.getSettings())),
      ax_permission: valueOrError(() => accessibilityPermission(sources)),
      settings_version: probe(() => localServer?.settingsVersion),
      task_inference_enabled: valueOrError(() => sources.assembler?.running === true),
    },
    binder_drift: probe(() => sources.driftProbe?.getLastResults()),
    recent_errors: probe(() => readLog('app_errors').slice(-RECENT_ERRORS_COUNT)),
  };
}

const sessionStates = { active: 'live', dead: 'dead', none: 'none' } as const;

function probe<Value>(read: () => Value): Probed<NonNullable<Value>> {
  return valueOrError(() => read() ?? null);
}

/** For fields that are never null. */
function valueOrError<Value>(read: () => Value): Value | 'error' {
  return orElse(read, 'error');
}

function dataOf<Data>({ data, error }: { data: Data; error: { message: string } | null }): Data {
  if (error) throw new Error(error.message);
  return data;
}

function lastRefresh(events: JsonlRecord[]): { evt: string; ts: number | null } | null {
  const refresh = events.findLast(({ evt }) => typeof evt === 'string' && evt.startsWith('refresh_'));
  return refresh ? { evt: refresh.evt as string, ts: timeOf(refresh) } : null;
}

function lastInferCall(events: JsonlRecord[]): { ts: number | null; ok: boolean } | null {
  const call = events.findLast(({ evt }) => evt === 'infer_response' || evt === 'infer_error');
  return call ? { ts: timeOf(call), ok: call.evt === 'infer_response' } : null;
}

function timeOf({ ts }: JsonlRecord): number | null {
  return typeof ts === 'number' ? ts : null;
}

/** Counts the stored rows by day. Unsettled rows are counted apart, or they would seem to be missing from the pages. */
function storedDays(
  store: SelfCheckSources['taskEventStore'],
  userId: string | null,
): Pick<SelfCheck['timeline_read'], 'sqlite_rows_by_day' | 'sqlite_unsettled_by_day'> {
  const counts = probe(() => {
    if (!store || !userId) return null;
    const { data, unsettled, error } = store.countByLocalDate({ userId, days: DAYS_COUNTED });
    return dataOf({ data: [data, unsettled].map((days) => Object.fromEntries(days)), error });
  });
  const [rows, unsettled] = Array.isArray(counts) ? counts : [counts, counts];
  return { sqlite_rows_by_day: rows, sqlite_unsettled_by_day: unsettled };
}

function checkPipeline(
  { spanStore, assembler, inferTaskClient }: SelfCheckSources,
  readLog: (name: 'task_inference') => JsonlRecord[],
): SelfCheck['pipeline'] {
  const client = () => inferTaskClient ?? assembler?.inferTaskClient;
  return {
    ledger_lines_today: probe(() => spanStore?.diagCounters().spansToday),
    attributions_today: probe(() => spanStore?.diagCounters().attributionsToday),
    unclustered_backlog: probe(() => assembler?.unclusteredBacklog),
    surface_map_entries: probe(() => assembler?.surfaceMapEntries),
    watermark_age_sec: probe(() => assembler?.watermarkAgeSec),
    last_infer_call: probe(() => lastInferCall(readLog('task_inference'))),
    infer_calls_today: probe(() => client()?.callsToday),
    circuit_breaker_until: probe(() => client()?.circuitBreakerUntil),
    ledger_file_bytes: probe(() => fileSize(spanStore?.filePath)),
  };
}

function connectedExtensions(localServer: SelfCheckSources['localServer']): ConnectedExtension[] {
  return [...(localServer?.connectedExtensions.values() ?? [])].map(({ socketId, browser, connectedAt }) => ({
    transport: socketId.startsWith('http_') ? 'rest' : 'socket',
    browser,
    version: null,
    connected_at: connectedAt,
  }));
}

function accessibilityPermission({ permissionManager, build }: SelfCheckSources) {
  if (build?.platform !== 'darwin' || !permissionManager) return 'unknown';
  return permissionManager.hasAccessibilityPermission() ? 'granted' : 'denied';
}

function fileSize(path: string | undefined): number | null {
  return path === undefined ? null : orElse(() => statSync(path).size, null);
}
