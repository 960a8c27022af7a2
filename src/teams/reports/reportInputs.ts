/** What a client report says of each member: whole days that can't change any more, each of them once. */
import { dayKeyInZone, groupBy, isTimeZone, listOf, ONE_DAY_MS, shiftDateKey } from '@workmosaic/shared';
import type { BundleDoneEntry, MemberRecord } from '../../bridge/channels/teams.ts';
import { byText } from '../../utils/byText.ts';
import { isDayKey } from '../store/readTeamFile.ts';
import type { MemberDay, TeamStore } from '../store/teamStore.ts';
import { MAX_WALK_DAYS, parseMs, type ReportWindow, wallToMs } from './reportSchedule.ts';

export const MAX_MEMBERS = 100;
/** So long after its end a day can't change any more: members stage only their last seven days. */
export const FINAL_AFTER_MS = 8 * ONE_DAY_MS;

/** How long a report waits for a day that has ended but isn't complete yet. */
export const WAIT_MS = ONE_DAY_MS;
/** The relay's time for a member's last bundle may be this much later than the bundle's own. */
const STAMP_TOLERANCE_MS = 5000;

/** By member, the day after which the next report begins. */
export type Horizons = Readonly<Record<string, string>>;

export interface MemberInputs {
  user_id: string;
  entries: (Pick<BundleDoneEntry, 'thread' | 'kind' | 'title' | 'link'> & { id: string; date: string })[];
  /** The last day that is reported by now. The backend keeps it, and the next report begins after it. */
  covered_through: string;
  /** The first day that follows in a later report, where this one lacks a day or tells nothing. */
  pending_from: string | null;
  active: boolean;
}

type CoveredDay = Pick<MemberDay, 'local_date' | 'done_ready' | 'done' | 'has_blocks'>;

export const dayEndMs = (date: string, tz: string): number =>
  wallToMs(Date.parse(date) + ONE_DAY_MS, 0, 0, tz);

const zoneOr = (zone: string | null | undefined, otherwise = 'UTC') => (isTimeZone(zone) ? zone : otherwise);

interface MemberWindow {
  firstDate: string;
  endMs: number;
  /** Whether nothing more will come of a day. `stored` is what the store has of it, if anything. */
  isComplete(date: string, endMs: number, stored?: MemberDay): boolean;
}

/** A window's days up to the first that isn't complete. `days` are what is stored of one member, oldest first. */
export function coverDays(
  days: readonly MemberDay[],
  { firstDate, endMs, isComplete }: MemberWindow,
  tz: string,
): { covered: CoveredDay[]; pendingFrom: string | null } {
  const covered: CoveredDay[] = [];
  for (let date = firstDate; covered.length < MAX_WALK_DAYS; date = shiftDateKey(date, 1)) {
    const dayEnd = dayEndMs(date, tz);
    if (dayEnd > endMs) break;
    const day = days.find(({ local_date }) => local_date === date);
    const isFinal = endMs - dayEnd > FINAL_AFTER_MS;
    if (!isFinal && !isComplete(date, dayEnd, day)) return { covered, pendingFrom: date };
    covered.push(day ?? { local_date: date, done_ready: true, done: [], has_blocks: false });
  }
  return { covered, pendingFrom: null };
}

interface Coverage extends ReturnType<typeof coverDays> {
  firstDate: string;
  /** Null where a day has ended in the window since the member joined, else the first that ends after it. */
  nextDate: string | null;
}

function inputsOf(userId: string, { firstDate, covered, pendingFrom, nextDate }: Coverage): MemberInputs {
  const entries = covered
    .filter(({ done_ready }) => done_ready)
    .flatMap(({ local_date: date, done }) =>
      done
        .toSorted((a, b) => byText(a.at, b.at))
        // The places where it got done are not for the client.
        .map(({ thread, kind, title, link }) => ({ date, thread, kind, title, ...(link && { link }) })),
    );
  const active = covered.some(({ has_blocks, done }) => has_blocks || done.length > 0);
  return {
    user_id: userId,
    entries: entries.map((entry, index) => ({ id: `e${index + 1}`, ...entry })),
    covered_through: covered.at(-1)?.local_date ?? shiftDateKey(firstDate, -1),
    pending_from: pendingFrom ?? (active ? null : nextDate),
    active,
  };
}

type Member = Pick<MemberRecord, 'user_id' | 'last_staged_at'> &
  Partial<Pick<MemberRecord, 'joined_at' | 'setup'>>;

interface Assembly {
  store: Pick<TeamStore, 'selectMemberDays' | 'selectNewestDay'>;
  report: { member_user_ids?: string[]; tz?: string };
  /** The team's members, by when they joined. */
  roster: readonly Member[];
  window: ReportWindow;
  horizons: Horizons;
}

export interface ReportInputs {
  members: MemberInputs[];
  /** Members whose older program doesn't tell what got done. */
  excluded: string[];
  /** Whether a day of a member has ended in the window since they joined. Without one there is nothing to tell yet. */
  hasEndedDay: boolean;
  /** Whether more may still come of a day that has ended. */
  isIncomplete: boolean;
}

/** Null when the store can't be read. */
export function assembleReportInputs({
  store,
  report,
  roster,
  window,
  horizons,
}: Assembly): ReportInputs | null {
  const chosen = listOf(report.member_user_ids);
  const members = roster
    .filter(({ user_id: id }) => chosen.length === 0 || chosen.includes(id))
    .slice(0, MAX_MEMBERS);
  const afterOf = (id: string) => (isDayKey(horizons[id]) ? horizons[id] : null);
  // Two days earlier than the window, so that its first date is there in every time zone.
  const [fromDate] = [
    dayKeyInZone(window.startMs - 2 * ONE_DAY_MS, 'UTC'),
    ...members.flatMap(({ user_id }) => afterOf(user_id) ?? []),
  ].sort();
  const stored = store.selectMemberDays({ memberUserIds: members.map(({ user_id }) => user_id), fromDate });
  if (!stored) return null;
  const daysByMember = groupBy(stored, ({ member_user_id }) => member_user_id);

  function coverageOf({ user_id, last_staged_at, joined_at, setup }: Member, days?: MemberDay[]): Coverage {
    const newest = store.selectNewestDay(user_id);
    const tz = zoneOr(days?.findLast((day) => day.tz)?.tz ?? newest?.tz, zoneOr(report.tz));
    // With a new key of the team, or on a new computer, the store lacks days until the members have sent them again.
    const isBehind = parseMs(last_staged_at) > (parseMs(newest?.staged_at) || 0) + STAMP_TOLERANCE_MS;
    const [joinedMs, reportedMs] = [parseMs(joined_at), parseMs(setup?.at)];
    const openFrom = setup?.open_from;

    function isComplete(date: string, endMs: number, stored?: MemberDay): boolean {
      // Of a day from before they joined, or joined again, nothing more will come.
      if (stored?.done_ready || endMs <= joinedMs) return true;
      if (Number.isNaN(reportedMs)) return !stored && date < (days?.at(-1)?.local_date ?? '');
      if (isDayKey(openFrom) && date >= openFrom) return false;
      if (isBehind) return false;
      // Members stage no day without work, and their computer reports after it has staged the others.
      if (!stored) return endMs < reportedMs;
      // The computer that shared the day is gone: the one that is there now has nothing of it.
      return openFrom !== undefined && endMs + WAIT_MS < reportedMs;
    }
    const [after, today] = [afterOf(user_id), dayKeyInZone(window.endMs, tz)];
    const firstDate = after ? shiftDateKey(after, 1) : dayKeyInZone(window.startMs, tz);
    const { covered, pendingFrom } = coverDays(days ?? [], { ...window, firstDate, isComplete }, tz);
    // Nobody waits for a computer that has never been heard of.
    const isUnknown = !days && !isBehind && Number.isNaN(reportedMs);
    const hasEndedDay =
      firstDate < today && wallToMs(Date.parse(today), 0, 0, tz) > Math.max(window.startMs, joinedMs || 0);
    return {
      firstDate,
      covered,
      pendingFrom: isUnknown ? null : pendingFrom,
      nextDate: hasEndedDay ? null : [firstDate, today].sort()[1],
    };
  }

  const excluded: string[] = [];
  const coverages: [userId: string, coverage: Coverage][] = [];
  for (const member of members) {
    const { user_id: id } = member;
    const days = daysByMember.get(id);
    if (days?.every(({ done_ready }) => done_ready === null)) {
      excluded.push(id);
      continue;
    }
    coverages.push([id, coverageOf(member, days)]);
  }
  return {
    members: coverages.map(([id, coverage]) => inputsOf(id, coverage)),
    excluded,
    hasEndedDay: excluded.length > 0 || coverages.some(([, { nextDate }]) => !nextDate),
    isIncomplete: coverages.some(([, { pendingFrom }]) => pendingFrom),
  };
}
