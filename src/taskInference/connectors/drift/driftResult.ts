import type { RowCounts } from '../connector.ts';

export type DriftStatus =
  'absent' | 'idle' | 'no_data' | 'healthy' | 'healthy_no_typed' | 'partial' | 'drift';

export type Counts = Record<string, number>;

export interface Shape {
  /** Why a candidate of this shape was no prompt. */
  reason?: string;
  skel: string;
  n: number;
}

export interface FileFacts {
  /** The base name alone: the folders spell out the person's own paths. */
  file: string;
  bytes: number;
  age_min: number;
}

export interface TranscriptStats extends FileFacts {
  lines: number;
  json_lines: number;
  candidates: number;
  prompts: number;
  rejected_candidates: number;
  /** By kind of record. */
  hist: Counts;
  versions: Counts;
  /** The user's text turns that somebody else sent, and those that don't say who did. */
  injected?: number;
  unstamped?: number;
  shapes: { observed: Shape[]; rejected: Shape[] };
}

export interface DatabaseStats extends FileFacts {
  prompts: number;
  counts: RowCounts | null;
  error: { phase: 'open' | 'query' | 'counts'; code: string } | null;
}

export type DriftFileStats = TranscriptStats | DatabaseStats;

export interface DirectoryStats {
  files: number;
  bytes: number;
  newest_age_min: number | null;
  ext: Counts;
}

/** How a chat application's window is built, as far as its title depends on it. */
export interface TitleShape {
  view: string;
  anchors: readonly string[];
  missing: readonly string[];
  region?: readonly string[];
}

/** Whether one source of evidence can still be read. It holds no path, title or prompt. */
export interface DriftResult {
  agent: string;
  status: DriftStatus;
  reason?: string;
  files?: number;
  prompts?: number;
  candidates?: number;
  rejected_candidates?: number;
  versions?: Counts;
  /** Sessions in which nobody typed, which were set aside. */
  agent_only?: number;
  expected?: string;
  dir?: DirectoryStats;
  zst_recent?: number;
  details?: readonly DriftFileStats[];
  title_miner?: TitleShape;
}

/** The agents that somebody should look at, sorted. */
export function alertingAgents(rows: readonly DriftResult[]): string[] {
  return rows
    .filter(({ status }) => status === 'drift' || status === 'partial')
    .map(({ agent }) => agent)
    .sort();
}
