import type { ReportDefinition, TeamReport } from '../../bridge/channels/teams.ts';
import { formatTimeOfDay, WEEKDAY_NAMES, WEEKDAY_SHORT_NAMES } from '../time/index.ts';
import { extractEmails } from './invites.ts';
import { messagesOf, teamErrorMessage } from './messages.ts';

/** Weekdays are numbers, 0 being Sunday. */
export { WEEKDAY_NAMES, WEEKDAY_SHORT_NAMES as WEEKDAY_SHORT };
export const WEEKDAYS_MON_FRI: readonly number[] = [1, 2, 3, 4, 5];
/** The weekdays in the order in which the report editor shows them. */
export const WEEKDAY_ORDER: readonly number[] = [1, 2, 3, 4, 5, 6, 0];

export const newReportDefinition = (): ReportDefinition => ({
  name: '',
  recipients: [],
  cc_creator: false,
  member_user_ids: [],
  cadence: 'daily',
  weekdays: [...WEEKDAYS_MON_FRI],
  send_time: '18:00',
  brief: '',
  enabled: true,
});

export function toReportDefinition(report: TeamReport): ReportDefinition {
  const { id, name, send_time, updated_at } = report;
  return {
    id,
    name,
    recipients: report.recipients.map(({ email }) => email),
    cc_creator: Boolean(report.cc_creator),
    member_user_ids: [...report.member_user_ids],
    cadence: report.cadence === 'weekly' ? 'weekly' : 'daily',
    weekdays: [...report.weekdays],
    send_time,
    brief: report.brief ?? '',
    enabled: report.enabled !== false,
    updated_at,
  };
}

export const REPORT_NAME_MAX = 80;
export const REPORT_RECIPIENTS_MAX = 10;
export const TOO_MANY_RECIPIENTS = `A report can have up to ${REPORT_RECIPIENTS_MAX} recipients.`;
const ADDRESS_MAX = 320;

/** The sentence for the first fault, or null. */
export function validateReportDefinition(report: ReportDefinition): string | null {
  const { recipients, cadence, weekdays } = report;
  const name = report.name.trim();
  if (name === '') return 'Give the report a name.';
  if (name.length > REPORT_NAME_MAX) return `The name is limited to ${REPORT_NAME_MAX} characters.`;
  if (recipients.length === 0) return 'Add at least one recipient.';
  if (recipients.length > REPORT_RECIPIENTS_MAX) return TOO_MANY_RECIPIENTS;
  if (cadence === 'weekly' && weekdays.length !== 1) return 'Pick the day it sends on.';
  if (weekdays.length === 0) return 'Pick at least one day.';
  if (!/^([01]?\d|2[0-3]):[0-5]\d$/.test(report.send_time)) return reportErrorMessage('bad_send_time');
  return report.brief.length > REPORT_BRIEF_MAX ? reportErrorMessage('brief_too_long') : null;
}

/** The new addresses in a typed text, and the words that look like a mistyped address. Names are left out. */
export function parseRecipientEmails(text: string, existing: readonly string[]) {
  const known = new Set(existing.map((address) => address.toLowerCase()));
  const isSound = (address: string) => address.split('@').length === 2 && address.length <= ADDRESS_MAX;
  const candidates = extractEmails(text);
  const withoutAtSign = text
    .toLowerCase()
    .replace(/<[^>]*>/g, ' ')
    .split(/[\s,;"']+/)
    .filter((word) => word.includes('.') && !word.includes('@'));
  return {
    added: candidates.filter((address) => isSound(address) && !known.has(address)),
    rejected: [...candidates.filter((address) => !isSound(address)), ...withoutAtSign],
  };
}

export function reportScheduleLabel(
  report: Pick<ReportDefinition, 'cadence' | 'weekdays' | 'send_time'>,
): string {
  const at = `at ${formatTimeOfDay(report.send_time)}`;
  const days = [...WEEKDAY_NAMES.keys()].filter((day) => report.weekdays.includes(day));
  if (report.cadence === 'weekly')
    return days.length > 0 ? `Weekly, ${WEEKDAY_NAMES[days[0]]}s ${at}` : `Weekly ${at}`;
  if (days.length === 0) return 'No send days';
  if (days.length === WEEKDAY_NAMES.length) return `Daily ${at}`;
  if (sameMembers(days, WEEKDAYS_MON_FRI)) return `Weekdays ${at}`;
  return `${days.map((day) => WEEKDAY_SHORT_NAMES[day]).join(', ')} ${at}`;
}

const FRIDAY = 5;

/** The report sent daily or weekly; going back to daily brings the remembered weekdays back. */
export function withCadence<R extends Pick<ReportDefinition, 'cadence' | 'weekdays'>>(
  report: R,
  cadence: ReportDefinition['cadence'],
  rememberedWeekdays: readonly number[],
): R {
  if (cadence === report.cadence) return report;
  if (cadence === 'daily') {
    const weekdays = rememberedWeekdays.length > 0 ? rememberedWeekdays : WEEKDAYS_MON_FRI;
    return { ...report, cadence, weekdays: [...weekdays] };
  }
  const day = report.weekdays.includes(FRIDAY) ? FRIDAY : (report.weekdays[0] ?? FRIDAY);
  return { ...report, cadence, weekdays: [day] };
}

export const sameMembers = <T>(a: readonly T[], b: readonly T[]): boolean =>
  a.length === b.length && a.every((member) => b.includes(member));

export function reportRecipientsLabel(addresses: readonly string[]): string {
  const [first, second] = addresses;
  if (first === undefined) return 'No recipients';
  if (second === undefined) return first;
  return `${first} and ${addresses.length === 2 ? second : `${addresses.length - 1} more`}`;
}

export const REPORT_BRIEF_MAX = 2000;
export const DEFAULT_REPORT_BRIEF =
  'Plain and factual. Group work by client project or deliverable, not by app or site.';
/** More members than these are counted behind a "+". */
export const REPORT_AVATAR_LIMIT = 5;

export const GENERIC_REPORT_ERROR = 'The report could not be prepared. Try again.';
const SEND_FAILED = 'The email could not be sent. Try again.';
const PERIOD_NOT_OVER = 'Nothing to send yet: the first period has not ended.';

export const REPORT_ERROR_MESSAGES = messagesOf({
  report_limit: 'You have reached 200 reports across your teams.',
  bad_name: 'Give the report a name of up to 80 characters.',
  bad_recipients: 'Enter 1 to 10 valid email addresses.',
  bad_cadence: 'Pick daily or weekly.',
  bad_weekdays: 'Pick the days it sends on.',
  bad_send_time: 'Pick a send time.',
  bad_tz: "The time zone could not be set. Check your computer's time zone and try again.",
  brief_too_long: `The brief is limited to ${REPORT_BRIEF_MAX} characters.`,
  bad_members: 'Pick up to 100 current members.',
  not_team_editor: 'Only the team owner or a manager can change reports.',
  report_not_found: 'This report no longer exists.',
  report_disabled: 'This report is paused.',
  no_recipients: 'This report has no recipients.',
  already_sent: 'This period was already sent.',
  bad_schedule: "This report's schedule can't run on this computer.",
  send_failed: SEND_FAILED,
  preview_failed: 'The preview could not be rendered. Try again.',
  nothing_yet: 'Nothing to send yet: the preview shows no work.',
  invalid_period: PERIOD_NOT_OVER,
  bad_period: PERIOD_NOT_OVER,
  bad_report: 'The report could not be read. Try again.',
  stale: 'This report changed since you opened it. Reopen it and try again.',
  subset_required: 'A team of more than 100 people needs a member subset. Edit the report and pick members.',
  no_members: 'None of the listed members are on the team any more.',
  model_failed: 'The report could not be written. Workmosaic tries again in a few minutes.',
  no_entries: "None of this report's members record completed work yet.",
  claim_failed: GENERIC_REPORT_ERROR,
  context_failed: GENERIC_REPORT_ERROR,
  bad_kind: GENERIC_REPORT_ERROR,
  invalid_body: GENERIC_REPORT_ERROR,
  invalid_members: GENERIC_REPORT_ERROR,
  invalid_team_id: GENERIC_REPORT_ERROR,
  invalid_definition: GENERIC_REPORT_ERROR,
  invalid_report_id: GENERIC_REPORT_ERROR,
  invalid_kind: GENERIC_REPORT_ERROR,
});

export function reportErrorMessage(code: string | null | undefined): string {
  const known = REPORT_ERROR_MESSAGES.get(code ?? '');
  if (known) return known;
  return /^sendgrid_\d{3}$/.test(code ?? '') ? SEND_FAILED : teamErrorMessage(code);
}

/** The classes of a chip that is picked by a click, such as a weekday, a member or a date. */
export const weekdayChipClass = (selected: boolean): string =>
  `inline-flex h-7 items-center rounded-full px-2.5 font-medium text-12 ${selected ? 'chosen' : 'choice'}`;
