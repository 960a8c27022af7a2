import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { cutText, ONE_HOUR_MS } from '@workmosaic/shared';
import type { SelfCheck } from '../bridge/channels/diagnostics.ts';
import { inferenceRecordsOf } from '../stats/index.ts';
import type { AppErrorsLogger } from '../utils/appErrorsLogger.ts';
import { type JsonlRecord, readTailEventsAsync } from '../utils/jsonlTail.ts';
import { scrubBundle } from './privacyScrub.ts';

/** The device's own records that go with a report, by the file that each is written to. */
export const LOG_FILES = {
  app_errors: 'app-errors.jsonl',
  task_inference: 'task-inference.jsonl',
  auth_events: 'auth-events.jsonl',
} as const;

type LogName = keyof typeof LOG_FILES;
const LOG_NAMES = Object.keys(LOG_FILES) as LogName[];

export const WINDOW_MS = 48 * ONE_HOUR_MS;
/** The backend refuses a longer one. */
export const BUNDLE_CAP_BYTES = 5 * 1024 * 1024;
export const TESTER_TEXT_CAP = 5000;
const RECORDS_CUT_AT_ONCE = 50;
const RECORDS_SCRUBBED_AT_ONCE = 200;

const READER_NOTE =
  'For agents: snapshot = triage summary, read it first. logs.* = last-48h device logs, oldest first, ONE JSON event per line - grep by "evt" / ts window, never read linearly. app_errors = instrumented failures; task_inference = pipeline trace; auth_events = sessions.';

export interface DiagnosticsBundle {
  format: 1;
  /** The backend's own id is never written into the document. */
  report_id: 'export';
  reader_note: string;
  tester_text: string;
  contact: string;
  snapshot: SelfCheck | null;
  logs: Record<LogName, JsonlRecord[]>;
  /** Lines that were no JSON. */
  skipped_lines: Record<LogName, number>;
  /** Present when the oldest records had to go. */
  truncated?: true;
}

export interface BundleOptions {
  testerText?: string;
  contact?: string;
  snapshot?: SelfCheck | null;
  logsDir: string;
  /** Who is signed in: the log of the inference holds the window titles of everybody at this computer. */
  userId?: string | null;
  appErrorsLogger?: Pick<AppErrorsLogger, 'flushSuppressed'> | null;
  now?: () => number;
}

/**
 * The one document that a report uploads and an export saves: what the person wrote, the self-check, and the last
 * two days of the device's logs, without anything that is nobody else's business.
 */
export async function buildBundle({
  testerText,
  contact,
  snapshot = null,
  logsDir,
  userId = null,
  appErrorsLogger,
  now = Date.now,
}: BundleOptions): Promise<DiagnosticsBundle> {
  try {
    // A storm that simply stopped is still only counted in memory.
    await appErrorsLogger?.flushSuppressed();
  } catch {
    // The report is worth more than the counts.
  }
  const sinceTs = now() - WINDOW_MS;
  const logs = {} as DiagnosticsBundle['logs'];
  const skipped = {} as DiagnosticsBundle['skipped_lines'];
  for (const name of LOG_NAMES) {
    const filePath = join(logsDir, LOG_FILES[name]);
    // A storm of errors is what makes a log rotate, so its beginning may stand in the older generation.
    const older = await readTailEventsAsync(`${filePath}.1`, { sinceTs });
    const newer = await readTailEventsAsync(filePath, { sinceTs });
    const records = [...older.events, ...newer.events];
    logs[name] = await scrubRecords(
      name === 'task_inference' ? inferenceRecordsOf(userId, records) : records,
    );
    skipped[name] = older.skipped + newer.skipped;
  }
  const head = scrubBundle({
    format: 1,
    report_id: 'export',
    reader_note: READER_NOTE,
    tester_text: cutText(String(testerText ?? ''), TESTER_TEXT_CAP),
    contact: String(contact ?? ''),
    snapshot,
    logs: {},
    skipped_lines: skipped,
  }) as DiagnosticsBundle;
  // Scrubbed before the size is taken: a mark can be longer than the name it stands for.
  return truncateOldestFirst({ ...head, logs });
}

/** Two days of records take a while, in which the rest of the program goes on. */
async function scrubRecords(records: JsonlRecord[]): Promise<JsonlRecord[]> {
  const scrubbed: JsonlRecord[] = [];
  for (let from = 0; from < records.length; from += RECORDS_SCRUBBED_AT_ONCE) {
    const some = records.slice(from, from + RECORDS_SCRUBBED_AT_ONCE);
    scrubbed.push(...(scrubBundle(some) as JsonlRecord[]));
    await nextTurn();
  }
  return scrubbed;
}

/**
 * The bundle as a file for people and line tools: the head is laid out for reading, each log record keeps a line of
 * its own. Still one JSON document.
 */
export function stringifyBundleForExport(bundle: DiagnosticsBundle): string {
  const { logs, ...head } = bundle;
  const logTexts = LOG_NAMES.map((name) => {
    const records = logs?.[name];
    if (!Array.isArray(records) || records.length === 0) return `    "${name}": []`;
    const lines = records.map((record) => `      ${JSON.stringify(record)}`);
    return `    "${name}": [\n${lines.join(',\n')}\n    ]`;
  });
  const headText = JSON.stringify(head, null, 2).replace(/\n\}$/, '');
  return `${headText},\n  "logs": {\n${logTexts.join(',\n')}\n  }\n}\n`;
}

/** Takes the oldest records away, whichever log they stand in, until the document is small enough. */
export function truncateOldestFirst(
  bundle: DiagnosticsBundle,
  capBytes = BUNDLE_CAP_BYTES,
): DiagnosticsBundle {
  let bytes: number;
  try {
    bytes = byteLength(bundle);
  } catch {
    return bundle;
  }
  if (bytes <= capBytes) return bundle;
  const { logs } = bundle;
  bundle.truncated = true;
  bytes += ',"truncated":true'.length;
  while (bytes > capBytes) {
    const oldest = logWithOldestRecord(logs);
    if (oldest === null) break;
    // Counted on, not measured anew: serialising the whole document each time would take seconds.
    for (const record of logs[oldest].splice(0, RECORDS_CUT_AT_ONCE)) bytes -= byteLength(record) + 1;
  }
  return bundle;
}

function logWithOldestRecord(logs: DiagnosticsBundle['logs']): LogName | null {
  const startOf = (name: LogName) => {
    const ts = logs[name][0]?.ts;
    return typeof ts === 'number' ? ts : 0;
  };
  return LOG_NAMES.filter((name) => logs[name].length > 0).reduce<LogName | null>(
    (oldest, name) => (oldest === null || startOf(name) < startOf(oldest) ? name : oldest),
    null,
  );
}

function byteLength(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}
