import { reportErrorMessage } from '../../teams/index.ts';
import type { RosterMember } from '../roster.ts';

/** What the reports' screens know of the team. */
export interface ReportTeam {
  teamId: string;
  /** Absent until they are read. */
  members: readonly RosterMember[] | undefined;
  myEmail?: string | null;
  ownerEmail?: string | null;
  /** The viewer's. */
  timezone: string;
  /** Reads the reports again, and completes when they are shown. */
  onChanged: () => Promise<unknown>;
}

/** Words a refusal, and a call without an answer as the code that is given here. */
export const explainAs = (fallback: string) => (code?: string) => reportErrorMessage(code ?? fallback);
