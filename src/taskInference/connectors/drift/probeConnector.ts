import { ONE_DAY_MS } from '@workmosaic/shared';
import {
  type Connector,
  type ConnectorContext,
  detect,
  type JsonlConnector,
  type SqliteConnector,
  sessionFilesOf,
} from '../connector.ts';
import { modifiedAt, SUBAGENTS_FOLDER, statFile, walkFiles } from '../files.ts';
import { isAutomatedTranscript } from '../transcriptReader.ts';
import type { DatabaseStats, DirectoryStats, DriftResult, TranscriptStats } from './driftResult.ts';
import { ageInMinutes, type ProbeMoment, probeDatabase, probeTranscript } from './probeFile.ts';
import { Tally } from './tally.ts';

const RECENT_WINDOW_MS = 7 * ONE_DAY_MS;
const MAX_FILES_PER_AGENT = 3;
const MAX_FILES_EXAMINED = 12;
const PARTIAL_MIN_REJECTED = 2;
const MAX_ZST_COUNT = 50;
const DIR_EXT_TOP_N = 8;
const DIR_MAX_FILES = 5000;
const EXPECTED_CHARS = 300;
const COMPRESSED = 'jsonl.zst';

type Verdict = Pick<DriftResult, 'status' | 'reason'>;
type Findings = Omit<DriftResult, 'agent'>;

const drift = (reason: string): Verdict => ({ status: 'drift', reason });

/** Whether the connector still finds prompts in its agent's newest files, or else whether nobody typed any. */
export async function probeConnector(
  connector: Connector,
  context: ConnectorContext,
  moment: ProbeMoment,
): Promise<DriftResult> {
  const { slug: agent, expectedShape } = connector;
  const { detected, roots } = detect(connector, context);
  if (!detected) return { agent, status: 'absent' };
  const files = await recentFiles(connector, roots, moment);
  const findings =
    connector.storageType === 'jsonl'
      ? await probeTranscripts(connector, roots, files, moment)
      : await probeDatabases(connector, files, moment);
  const expected = findings.files ? expectedShape?.slice(0, EXPECTED_CHARS) : undefined;
  return { agent, ...findings, ...(expected && { expected }) };
}

const isRecent = (mtimeMs: number, { nowMs }: ProbeMoment) => nowMs - mtimeMs <= RECENT_WINDOW_MS;

/** The newest first. */
async function recentFiles(
  connector: Connector,
  roots: readonly string[],
  moment: ProbeMoment,
): Promise<string[]> {
  const recent: { file: string; mtimeMs: number }[] = [];
  for (const file of sessionFilesOf(connector, roots)) {
    await moment.giveWay();
    const mtimeMs = modifiedAt(connector, file);
    if (mtimeMs === null || !isRecent(mtimeMs, moment) || isAutomatedTranscript(connector, file)) continue;
    recent.push({ file, mtimeMs });
  }
  return recent.sort((a, b) => b.mtimeMs - a.mtimeMs).map(({ file }) => file);
}

async function probeTranscripts(
  connector: JsonlConnector,
  roots: readonly string[],
  files: string[],
  moment: ProbeMoment,
): Promise<Findings> {
  if (files.length === 0) {
    const zst_recent = await countCompressed(roots, moment);
    if (zst_recent === 0) return { status: 'idle' };
    return { ...drift('compressed_store'), files: 0, prompts: 0, candidates: 0, zst_recent, details: [] };
  }
  const kept: TranscriptStats[] = [];
  const setAside: TranscriptStats[] = [];
  for (const file of files.slice(0, MAX_FILES_EXAMINED)) {
    const stats = await probeTranscript(connector, file, moment);
    (isAgentOnly(stats) ? setAside : kept).push(stats);
    if (kept.length === MAX_FILES_PER_AGENT) break;
  }
  const details = kept.length > 0 ? kept : setAside.slice(0, MAX_FILES_PER_AGENT);
  const prompts = sum(details, (each) => each.prompts);
  const candidates = sum(details, (each) => each.candidates);
  const rejected_candidates = sum(details, (each) => each.rejected_candidates);
  const versions = new Tally();
  for (const entry of details.flatMap((each) => Object.entries(each.versions))) versions.add(...entry);

  const judge = (): Verdict => {
    if (connector.candidateIsProvenance && rejected_candidates >= PARTIAL_MIN_REJECTED) {
      return { status: 'partial', reason: 'human_rejected' };
    }
    if (prompts > 0) return { status: 'healthy' };
    return candidates > 0 || kept.length === 0 ? { status: 'healthy_no_typed' } : drift('no_candidates');
  };
  const verdict = judge();
  const zst_recent = verdict.status === 'drift' ? await countCompressed(roots, moment) : 0;
  return {
    ...verdict,
    files: details.length,
    prompts,
    candidates,
    rejected_candidates,
    versions: versions.all(),
    ...(setAside.length > 0 && { agent_only: setAside.length }),
    ...(zst_recent > 0 && { zst_recent }),
    dir: await directoryStats(roots, moment),
    details,
  };
}

/**
 * Whether nobody typed in a transcript, because another session or a schedule started it. An unstamped turn may be
 * the person's, whose stamp has vanished.
 */
function isAgentOnly({ candidates, injected = 0, unstamped = 0 }: TranscriptStats): boolean {
  return candidates === 0 && injected > 0 && unstamped === 0;
}

async function probeDatabases(
  connector: SqliteConnector,
  files: string[],
  moment: ProbeMoment,
): Promise<Findings> {
  const details: DatabaseStats[] = [];
  for (const file of files.slice(0, MAX_FILES_PER_AGENT)) {
    await moment.giveWay();
    const stats = await probeDatabase(connector, file, moment);
    if (stats) details.push(stats);
  }
  if (details.length === 0) return { status: 'idle' };
  const counted = details.flatMap(({ counts }) => counts ?? []);
  const prompts = sum(details, (each) => each.prompts);
  const candidates = Math.max(
    0,
    sum(counted, (each) => each.user_rows - each.simulated),
  );

  const judge = (): Verdict => {
    if (prompts > 0) return { status: 'healthy' };
    if (details.some(({ error }) => error)) return drift('schema_error');
    if (counted.length === 0) return drift('no_prompts');
    if (candidates > 0) return drift('parse_drift');
    // The editor writes its database also for a person who never chats.
    return counted.some(({ total_rows }) => total_rows > 0) ? drift('shape_drift') : { status: 'no_data' };
  };
  return {
    ...judge(),
    files: details.length,
    prompts,
    candidates,
    rejected_candidates: 0,
    versions: {},
    details,
  };
}

/** Transcripts that the agent wrote lately, and that can't be read. */
async function countCompressed(roots: readonly string[], moment: ProbeMoment): Promise<number> {
  let count = 0;
  for (const file of walkFiles(roots, { skipFolder: SUBAGENTS_FOLDER })) {
    await moment.giveWay();
    const stats = extensionOf(file) === COMPRESSED && statFile(file);
    if (stats && isRecent(stats.mtimeMs, moment) && ++count === MAX_ZST_COUNT) break;
  }
  return count;
}

/** No name leaves the computer, so a new layout shows only in the extensions. */
async function directoryStats(
  roots: readonly string[],
  { nowMs, giveWay }: ProbeMoment,
): Promise<DirectoryStats> {
  const extensions = new Tally();
  let files = 0;
  let bytes = 0;
  let newestMs = 0;
  for (const file of walkFiles(roots)) {
    await giveWay();
    const stats = statFile(file);
    if (stats) {
      bytes += stats.size;
      newestMs = Math.max(newestMs, stats.mtimeMs);
      extensions.add(extensionOf(file));
    }
    if (++files === DIR_MAX_FILES) break;
  }
  const newest_age_min = newestMs > 0 ? ageInMinutes(newestMs, nowMs) : null;
  return { files, bytes, newest_age_min, ext: extensions.histogram(DIR_EXT_TOP_N) };
}

function extensionOf(file: string): string {
  return file.endsWith(`.${COMPRESSED}`) ? COMPRESSED : (/\.([a-z\d]{1,8})$/i.exec(file)?.[1] ?? 'none');
}

function sum<Item>(items: readonly Item[], countOf: (item: Item) => number): number {
  return items.reduce((total, item) => total + countOf(item), 0);
}
