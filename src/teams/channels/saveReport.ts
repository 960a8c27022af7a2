import { isDeepStrictEqual } from 'node:util';
import type { Outcome } from '@workmosaic/shared';
import type { ReportDefinition, TeamReport } from '../../bridge/channels/teams.ts';
import { readersOf } from '../myTeams.ts';
import type { TeamDeps } from './teamDeps.ts';

const addressesOf = (recipients: readonly (string | { email: string })[]): string =>
  [...new Set(recipients.map((each) => (typeof each === 'string' ? each : each.email).trim().toLowerCase()))]
    .sort()
    .join();

/** The backend trims and sorts what it is given, so a report is compared by what stays the same. */
const isMadeOf = (report: TeamReport, { name, recipients, cadence }: ReportDefinition): boolean =>
  report.name === String(name).trim() &&
  report.cadence === cadence &&
  addressesOf(report.recipients) === addressesOf(recipients);

/** The person may correct the report before the next try, also its name. */
const isNextTry = (first: ReportDefinition, next: ReportDefinition): boolean =>
  next.name === first.name || isDeepStrictEqual({ ...next, name: first.name }, first);

/**
 * Saves client reports. The backend may have saved a new one whose answer was lost. The next try changes that one: a
 * second would go out to the client beside it.
 */
export function createReportSaver(deps: TeamDeps) {
  let unanswered: { teamId: string; definition: ReportDefinition } | null = null;

  return async (teamId: string, given: ReportDefinition): Promise<Outcome<{ report: TeamReport }>> => {
    const client = deps.client();
    let definition = { ...given, tz: deps.timezone() };
    if (!given.id && unanswered?.teamId === teamId && isNextTry(unanswered.definition, given)) {
      const first = unanswered.definition;
      const teams = await client.getMyTeams();
      if (!teams.success) return teams;
      const reader = readersOf(teams.data).find(({ team }) => team.team_id === teamId);
      const made = reader?.team.reports.findLast((report) => isMadeOf(report, first));
      if (made) definition = { ...definition, id: made.id, updated_at: made.updated_at };
    }
    const saved = await client.upsertReport(teamId, definition);
    if (!given.id) unanswered = saved.success ? null : { teamId, definition: given };
    return saved.success ? { success: true, report: saved.data } : saved;
  };
}
