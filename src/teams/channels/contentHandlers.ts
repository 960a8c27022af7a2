import { failed, isRecord, type Outcome } from '@workmosaic/shared';
import { z } from 'zod';
import type { MemberDays, ReportDefinition, SharePreview } from '../../bridge/channels/teams.ts';
import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import { assembleDayBundle } from '../member/ownDays.ts';
import { clampDates, lastNDates } from '../member/sharedDates.ts';
import { readSharedDays } from '../member/sharedDays.ts';
import { readMemberDone } from '../store/memberDone.ts';
import { noRuns, readMemberRuns } from '../store/memberRuns.ts';
import { readTeamRange } from '../store/teamRange.ts';
import { createReportSaver } from './saveReport.ts';
import { catchFailure, fieldsOf, outcomeOf, type TeamDeps, TextArgument } from './teamDeps.ts';

const LOGO_MAX_BYTES = 512 * 1024;

/** Any object: the backend checks the fields of a report, and the editor words its refusals. */
const Definition = z.custom<ReportDefinition>(isRecord);
const Logo = z
  .custom<Uint8Array | ArrayBuffer>((data) => data instanceof ArrayBuffer || ArrayBuffer.isView(data))
  .refine((data) => data.byteLength <= LOGO_MAX_BYTES);
const TeamDays = z.object({ teamId: TextArgument, fromDate: z.string(), toDate: z.string() });
const TeamRangeDays = TeamDays.extend({
  memberUserId: z.string().min(1).optional(),
  from: z.object({ memberUserId: z.string(), localDate: z.string() }).nullish(),
});
const OneMembersDays = TeamDays.extend({ memberUserId: z.string().min(1) });
const ReportPreview = z.object({
  teamId: TextArgument,
  reportId: TextArgument,
  definition: Definition.nullable().catch(null),
  force: z.boolean().catch(false),
});
const DayPreview = z.object({ teamId: TextArgument, localDate: TextArgument, displayName: TextArgument });

const bytesOf = (data: Uint8Array | ArrayBuffer): Uint8Array =>
  ArrayBuffer.isView(data)
    ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength)
    : new Uint8Array(data);

/** Requests about what a team holds: its members' days, context, reports, logo and key for the AI provider. */
export function registerContentHandlers(registry: ChannelRegistry, deps: TeamDeps) {
  const { client, kickLoopsAfter } = deps;
  const saveReport = createReportSaver(deps);
  const withStoreFile = ({ teamId, ...days }: MemberDays) => ({ ...days, file: deps.storeFile(teamId) });

  return registerHandlers(registry, {
    'teams:getTeamRange': {
      args: [TeamRangeDays],
      refuse: () => failed('bad_date'),
      handle: (_sender, { teamId, ...days }) => readTeamRange(deps.storeFile(teamId), days, deps.now()),
    },
    'teams:runsForRange': {
      args: [OneMembersDays],
      refuse: noRuns,
      handle: (_sender, days) => readMemberRuns(withStoreFile(days)),
    },
    'teams:memberDone': {
      args: [OneMembersDays],
      refuse: () => ({ days: [], pending: [] }),
      handle: (_sender, days) => readMemberDone(withStoreFile(days)),
    },
    'teams:getPreview': {
      args: [DayPreview.catch({ teamId: '', localDate: '', displayName: '' })],
      handle: (_sender, request) => catchFailure(previewDay(deps, request ?? {})),
    },
    'teams:setContext': {
      args: [TextArgument, TextArgument],
      handle: (_sender, teamId, context) => outcomeOf(client().setContext(teamId, context)),
    },

    'teams:saveReport': {
      args: [TextArgument, Definition],
      refuse: () => failed('bad_report'),
      handle: (_sender, teamId, report) => kickLoopsAfter(catchFailure(saveReport(teamId, report))),
    },
    'teams:deleteReport': {
      args: [TextArgument],
      handle: (_sender, reportId) => kickLoopsAfter(outcomeOf(client().deleteReport(reportId))),
    },
    'teams:previewReport': {
      args: [ReportPreview],
      refuse: () => failed('report_not_found'),
      handle: (_sender, { definition, ...request }) =>
        deps.services.teamLoops?.previewReport({
          ...request,
          definition: definition && { ...definition, tz: definition.tz || deps.timezone() },
          leadName: deps.ownName(),
        }) ?? failed('loop_stopped'),
    },
    'teams:sendReportNow': {
      args: [TextArgument],
      handle(_sender, reportId) {
        const loops = deps.services.teamLoops;
        return loops ? kickLoopsAfter(loops.sendReportNow(reportId)) : failed('loop_stopped');
      },
    },

    'teams:setLogo': {
      args: [TextArgument, Logo, TextArgument],
      refuse: () => failed('too_large'),
      handle: (_sender, teamId, data, type) => outcomeOf(client().setLogo(teamId, bytesOf(data), type)),
    },
    'teams:clearLogo': { args: [TextArgument], handle: (_sender, teamId) => client().clearLogo(teamId) },

    'teams:setAiKey': {
      args: [TextArgument],
      handle: (_sender, apiKey) => fieldsOf(client().setAiKey(apiKey)),
    },
    'teams:testAiKey': () => fieldsOf(client().testAiKey()),
    'teams:removeAiKey': () => fieldsOf(client().removeAiKey()),
  });
}

/** Takes dates and bundle from the code that the loop stages days with: the member sees exactly what is sealed. */
async function previewDay(
  deps: TeamDeps,
  { teamId, localDate, displayName }: Partial<Record<keyof z.infer<typeof DayPreview>, string | null>>,
): Promise<Outcome<SharePreview>> {
  const tz = deps.timezone();
  const window = lastNDates(deps.now(), tz);
  const date = localDate || window[0];
  if (!window.includes(date)) return failed('bad_date');
  const teams = await deps.client().getMyTeams();
  if (!teams.success) return teams;
  const membership = teams.data.memberships.find(({ team_id }) => !teamId || team_id === teamId);
  if (teamId && !membership) return failed('not_a_member');

  const userId = deps.user()?.id;
  if (!userId) return failed('preview_unavailable');
  const before = membership && readSharedDays(deps.services.taskEventStore, { userId, tz, ...membership });
  if (before === null) return failed('preview_unavailable');
  const joinedOn = before?.joinedOn ?? null;
  const shared = clampDates(window, joinedOn);
  const dates = window.map((each) => ({ date: each, shared: shared.includes(each) }));
  if (!shared.includes(date)) return { success: true, dates, date, shared: false };
  const recipient = {
    displayName: displayName?.trim() || membership?.display_name || '',
    joinedOn,
    shared: before?.get(date),
  };
  const day = assembleDayBundle(deps, { userId, tz, today: window[0] }, date, recipient);
  return day ? { success: true, dates, date, shared: true, ...day } : failed('preview_unavailable');
}
