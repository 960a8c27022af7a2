import { basename } from 'node:path';
import { messageOf, ONE_MINUTE_MS, orElse, recordOf, textOr } from '@workmosaic/shared';
import type { AgentRecord, JsonlConnector, SqliteConnector } from '../connector.ts';
import { readRange, statFile } from '../files.ts';
import { firstRecordIn } from '../lineRecords.ts';
import { classifyRejection } from '../records.ts';
import { isUnavailable, openDbBriefly, querySqlite } from '../sqliteReader.ts';
import type { DatabaseStats, FileFacts, TranscriptStats } from './driftResult.ts';
import { ENUM_VALUE, skeleton } from './skeleton.ts';
import { ShapeTally, Tally } from './tally.ts';

/** A long run of an agent on its own has the person's turns only at its start. */
export const HEAD_READ_BYTES = 262_144;
export const JSONL_READ_CAP_BYTES = 2_097_152;
const HIST_TOP_N = 8;
const SHAPES_TOP_N = 5;
const ERROR_CODE_CHARS = 48;

export interface ProbeMoment {
  nowMs: number;
  /** Awaited between small steps, so that nothing else has to wait for the probe. */
  giveWay(): Promise<void>;
}

export function ageInMinutes(mtimeMs: number, nowMs: number): number {
  return Math.max(0, Math.round((nowMs - mtimeMs) / ONE_MINUTE_MS));
}

function factsOf(path: string, nowMs: number): FileFacts {
  const { size = 0, mtimeMs = nowMs } = statFile(path) ?? {};
  return { file: basename(path), bytes: size, age_min: ageInMinutes(mtimeMs, nowMs) };
}

export async function probeTranscript(
  connector: JsonlConnector,
  path: string,
  { nowMs, giveWay }: ProbeMoment,
): Promise<TranscriptStats> {
  const facts = factsOf(path, nowMs);
  const counts = { lines: 0, json_lines: 0, candidates: 0, prompts: 0, rejected_candidates: 0 };
  const stamps = { injected: 0, unstamped: 0 };
  const [kinds, versions] = [new Tally(), new Tally()];
  const [observed, rejected] = [new ShapeTally(), new ShapeTally()];

  for (const line of orElse(() => readWindows(path, facts.bytes), [])) {
    await giveWay();
    if (line.trim() === '') continue;
    counts.lines++;
    const record = firstRecordIn(connector, Buffer.from(`${line}\n`));
    kinds.add(record ? kindOf(record) : 'unparsed');
    if (!record) continue;
    counts.json_lines++;
    const isPrompt = orElse(() => connector.isPrompt(record), false);
    const isCandidate = orElse(() => connector.isCandidate?.(record) ?? isPrompt, false);
    const stamp = orElse(() => connector.userTurnStamp?.(record), null);
    const version = orElse(() => connector.agentVersion?.(record), null);
    const skel = skeleton(record);
    observed.add({ skel, n: 1 });
    if (isPrompt) counts.prompts++;
    if (isCandidate) counts.candidates++;
    if (stamp === '') stamps.unstamped++;
    else if (stamp && stamp !== 'human') stamps.injected++;
    if (version && ENUM_VALUE.test(version)) versions.add(version);
    if (isCandidate && !isPrompt) {
      counts.rejected_candidates++;
      const text = orElse(() => connector.toPromptEvent(record).text, '');
      rejected.add({ reason: classifyRejection(record, text), skel, n: 1 });
    }
  }
  return {
    ...facts,
    ...counts,
    ...(connector.userTurnStamp && stamps),
    hist: kinds.histogram(HIST_TOP_N),
    versions: versions.all(),
    shapes: { observed: observed.top(SHAPES_TOP_N), rejected: rejected.top(SHAPES_TOP_N) },
  };
}

/** Of a large file its start and its end, without the lines that the windows cut. */
function readWindows(path: string, size: number): string[] {
  const linesOf = (start: number, end: number) => readRange(path, start, end).toString().split('\n');
  if (size <= HEAD_READ_BYTES + JSONL_READ_CAP_BYTES) return linesOf(0, size);
  return [
    ...linesOf(0, HEAD_READ_BYTES).slice(0, -1),
    ...linesOf(size - JSONL_READ_CAP_BYTES, size).slice(1),
  ];
}

function kindOf({ type, payload }: AgentRecord): string {
  const inner = textOr(recordOf(payload).type, null);
  const kind = `${textOr(type, null) || 'untyped'}${inner === null ? '' : `:${inner}`}`;
  return /^[\w.:-]{1,32}$/.test(kind) ? kind : 'other';
}

/** Null for a database that is only locked just now: that says nothing about its format. */
export async function probeDatabase(
  connector: SqliteConnector,
  path: string,
  { nowMs, giveWay }: ProbeMoment,
): Promise<DatabaseStats | null> {
  const stats: DatabaseStats = { ...factsOf(path, nowMs), prompts: 0, counts: null, error: null };
  let isAvailable = true;
  const onError = (error: unknown, phase: NonNullable<DatabaseStats['error']>['phase']) => {
    if (isUnavailable(error)) isAvailable = false;
    stats.error ??= { phase, code: errorCode(error) };
  };
  stats.prompts = querySqlite(path, connector, new Map(), { open: openDbBriefly, onError }).length;
  if (!isAvailable) return null;
  await giveWay();
  try {
    const db = connector.probeCounts && openDbBriefly(path);
    if (db) stats.counts = (await connector.probeCounts?.(db, giveWay).finally(() => db.close())) ?? null;
  } catch (error) {
    onError(error, 'counts');
  }
  return isAvailable ? stats : null;
}

function errorCode(error: unknown): string {
  const plain = messageOf(error)
    .toLowerCase()
    .replace(/[^\w:. -]/g, '');
  return plain.slice(0, ERROR_CODE_CHARS).trim();
}
