import { reportErrorMessage } from '../../teams/index.ts';
import type { RosterMember } from '../roster.ts';

/** The team's data on the reports' screens. */
export interface ReportTeam {
  teamId: string;
  /** Undefined until the members are read. */
  members: readonly RosterMember[] | undefined;
  myEmail?: string | null;
  ownerEmail?: string | null;
  /** The viewer's time zone. */
  timezone: string;
  /** Reads the reports again, and completes when they are shown. */
  onChanged: () => Promise<unknown>;
}

/** Words a refusal by its code, and a call without an answer by the `fallback` code. */
export const explainReportError = (fallback: string) => (code?: string) =>
  reportErrorMessage(code ?? fallback);
