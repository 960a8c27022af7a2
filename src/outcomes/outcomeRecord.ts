import { parseJson } from '@workmosaic/shared';

export const OUTCOME_STORE_FILE = 'work-outcomes.sqlite';

export interface Commit {
  sha: string;
  subject: string;
  /** The author date in epoch ms. Unlike the committer date, a rebase or an amend doesn't move it. */
  authored_at: number;
}

/** The window of time whose coding led up to a push, in epoch ms. */
export interface Bracket {
  from: number;
  to: number;
}

export interface Measurement {
  /** Null means that it can't be measured; it is never zero. */
  observed_coding_seconds: number | null;
  unjudged_seconds: number;
  bracket: Bracket | null;
}

/** One git push that carried commits made on this machine. */
export interface OutcomeRecord extends Measurement {
  /** Empty while signed out. */
  user_id: string;
  type: string;
  provider: string | null;
  owner: string | null;
  /** Provider, owner and repository name, joined by "/". */
  repo: string;
  ref: string;
  head: string;
  /** Newest first. */
  commits: Commit[];
  pushed_at: number;
  change_id: string | null;
  state: string;
  local_date: string;
}

/** A row of `work_outcomes`, for readers with a connection of their own. */
export interface OutcomeRow extends Omit<OutcomeRecord, 'commits' | 'bracket'> {
  commits: string;
  bracket_from: number | null;
  bracket_to: number | null;
  captured_at: number;
}

export const bracketOf = (from: number | null, to: number | null): Bracket | null =>
  from === null ? null : { from, to: to ?? from };

export function hydrate({
  commits,
  bracket_from,
  bracket_to,
  captured_at,
  ...row
}: OutcomeRow): OutcomeRecord {
  const parsed = parseJson(commits);
  return {
    ...row,
    commits: Array.isArray(parsed) ? parsed : [],
    bracket: bracketOf(bracket_from, bracket_to),
  };
}
