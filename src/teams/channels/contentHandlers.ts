import { failed, isRecord, type Outcome } from '@workmosaic/shared';
import { z } from 'zod';
import type { MemberDays, ReportDefinition, SharePreview } from '../../bridge/channels/teams.ts';
import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import { assembleDayBundle } from '../member/ownDays.ts';
import { clampDates, lastNDates } from '../member/sharedDates.ts';
import { readMemberDone } from '../store/memberDone.ts';
import { noRuns, readMemberRuns } from '../store/memberRuns.ts';
import { readTeamRange } from '../store/teamRange.ts';
import { fieldsOf, outcomeOf, replying, type TeamDesk, text } from './teamDesk.ts';

const LOGO_MAX_BYTES = 512 * 1024;

/** The backend checks its fields, and has a code for each that the editor shows. */
const Definition = z.custom<ReportDefinition>(isRecord);
const Logo = z
  .custom<Uint8Array | ArrayBuffer>((data) => data instanceof ArrayBuffer || ArrayBuffer.isView(data))
  .refine((data) => data.byteLength <= LOGO_MAX_BYTES);
const TeamDays = z.object({ teamId: text, fromDate: z.string(), toDate: z.string() });
const OneMembersDays = TeamDays.extend({ memberUserId: z.string().min(1) });
const ReportPreview = z.object({
  teamId: text,
  reportId: text,
  definition: Definition.nullable().catch(null),
  force: z.boolean().catch(false),
});
const DayPreview = z.object({ teamId: text, localDate: text, displayName: text });

const bytesOf = (data: Uint8Array | ArrayBuffer): Uint8Array =>
  ArrayBuffer.isView(data)
    ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength)
    : new Uint8Array(data);

/** What a team holds: its members' days, its context, reports, logo and key for the AI provider. */
export function registerContentHandlers(registry: ChannelRegistry, desk: TeamDesk) {
  const { client, kicking } = desk;
  const inFile = ({ teamId, ...days }: MemberDays) => ({ ...days, file: desk.storeFile(teamId) });

  return registerHandlers(registry, {
    'teams:getTeamRange': {
      args: [TeamDays],
      refuse: () => failed('bad_date'),
      handle: (_sender, { teamId, ...range }) => readTeamRange(desk.storeFile(teamId), range, desk.now()),
    },
    'teams:runsForRange': {
      args: [OneMembersDays],
      refuse: noRuns,
      handle: (_sender, days) => readMemberRuns(inFile(days)),
    },
    'teams:memberDone': {
      args: [OneMembersDays],
      refuse: () => ({ days: [] }),
      handle: (_sender, days) => readMemberDone(inFile(days)),
    },
    'teams:getPreview': {
      args: [DayPreview.catch({ teamId: '', localDate: '', displayName: '' })],
      handle: (_sender, of) => replying(previewDay(desk, of ?? {})),
    },
    'teams:setContext': {
      args: [text, text],
      handle: (_sender, teamId, context) => outcomeOf(client().setContext(teamId, context)),
    },

    'teams:saveReport': {
      args: [text, Definition],
      refuse: () => failed('bad_report'),
      async handle(_sender, teamId, report) {
        const saved = await kicking(client().upsertReport(teamId, { ...report, tz: desk.timezone() }));
        return saved.success ? { success: true, report: saved.data } : saved;
      },
    },
    'teams:deleteReport': {
      args: [text],
      handle: (_sender, reportId) => kicking(outcomeOf(client().deleteReport(reportId))),
    },
    'teams:previewReport': {
      args: [ReportPreview],
      refuse: () => failed('report_not_found'),
      handle: (_sender, { definition, ...request }) =>
        desk.getTeamLoops()?.previewReport({
          ...request,
          definition: definition && { ...definition, tz: definition.tz || desk.timezone() },
          leadName: desk.ownName(),
        }) ?? failed('loop_stopped'),
    },
    'teams:sendReportNow': {
      args: [text],
      handle(_sender, reportId) {
        const loops = desk.getTeamLoops();
        return loops ? kicking(loops.sendReportNow(reportId)) : failed('loop_stopped');
      },
    },

    'teams:setLogo': {
      args: [text, Logo, text],
      refuse: () => failed('too_large'),
      handle: (_sender, teamId, data, type) => outcomeOf(client().setLogo(teamId, bytesOf(data), type)),
    },
    'teams:clearLogo': { args: [text], handle: (_sender, teamId) => client().clearLogo(teamId) },

    'teams:setAiKey': { args: [text], handle: (_sender, apiKey) => fieldsOf(client().setAiKey(apiKey)) },
    'teams:testAiKey': () => fieldsOf(client().testAiKey()),
    'teams:removeAiKey': () => fieldsOf(client().removeAiKey()),
  });
}

/** By the loop's own dates and assembly: what the member sees here is what is sealed. */
async function previewDay(
  desk: TeamDesk,
  { teamId, localDate, displayName }: Partial<Record<keyof z.infer<typeof DayPreview>, string | null>>,
): Promise<Outcome<SharePreview>> {
  const tz = desk.timezone();
  const window = lastNDates(desk.now(), tz);
  const date = localDate || window[0];
  if (!window.includes(date)) return failed('bad_date');
  const teams = await desk.client().getMyTeams();
  if (!teams.success) return teams;
  const membership = teams.data.memberships.find(({ team_id }) => !teamId || team_id === teamId);
  if (teamId && !membership) return failed('not_a_member');

  const shared = clampDates(window, membership?.joined_at, tz);
  const dates = window.map((each) => ({ date: each, shared: shared.includes(each) }));
  if (!shared.includes(date)) return { success: true, dates, date, shared: false };
  const userId = desk.user()?.id;
  const name = displayName?.trim() || membership?.display_name || '';
  const day = userId && (await assembleDayBundle(desk, { userId, tz, displayName: name }, date));
  return day ? { success: true, dates, date, shared: true, ...day } : failed('preview_unavailable');
}
