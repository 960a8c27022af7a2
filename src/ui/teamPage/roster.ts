import { groupBy } from '@workmosaic/shared';
import type { MemberIssue, RosterRow, TeamBlockRow } from '../../bridge/channels/teams.ts';
import { capitalizeFirst } from '../teams/index.ts';
import { formatDateKeyShort, formatLastSeen, localDateInZone, relativeTimeAgo } from '../time/index.ts';

/** Instants are ISO 8601. */
export interface RosterMember {
  memberUserId: string;
  name: string;
  /** Has left the team, and is known only by stored blocks. */
  former: boolean;
  joinedAt: string | null;
  lastStagedAt: string | null;
  /** Their newest day on this computer. */
  blocksThrough: string | null;
  issues: readonly MemberIssue[];
  online: boolean;
  lastAliveAt: string | null;
  avatarUrl: string | null;
}

export interface MemberStatus {
  warn: boolean;
  label: string;
}

/** The members, then those who have left. */
export function buildTeamRoster(
  roster: readonly RosterRow[],
  blocks: readonly TeamBlockRow[],
  avatars: ReadonlyMap<string, string | null>,
): RosterMember[] {
  const current = roster.map(
    (row): RosterMember => ({
      memberUserId: row.member_user_id,
      name: row.display_name?.trim() || row.member_user_id,
      former: false,
      joinedAt: row.joined_at,
      lastStagedAt: row.last_staged_at,
      blocksThrough: row.blocks_through,
      issues: row.issues ?? [],
      online: row.online === true,
      lastAliveAt: row.last_alive_at,
      avatarUrl: avatars.get(row.member_user_id) ?? null,
    }),
  );
  const ids = new Set(roster.map((row) => row.member_user_id));
  const left = groupBy(
    blocks.filter((block) => !ids.has(block.member_user_id)),
    (block) => block.member_user_id,
  );
  return [...current, ...[...left.keys()].sort().map((id) => formerMember(id, left.get(id)!))];
}

function formerMember(memberUserId: string, blocks: readonly TeamBlockRow[]): RosterMember {
  const latestBy = (field: 'staged_at' | 'local_date') =>
    blocks.reduce((latest, block) => (block[field] > latest[field] ? block : latest));
  return {
    memberUserId,
    name: latestBy('staged_at').member_name?.trim() || memberUserId,
    former: true,
    joinedAt: null,
    lastStagedAt: null,
    blocksThrough: latestBy('local_date').local_date,
    issues: [],
    online: false,
    lastAliveAt: null,
    avatarUrl: null,
  };
}

export function memberStatusLabel(
  member: RosterMember,
  pushedToday: boolean,
  nowMs = Date.now(),
): MemberStatus {
  const { issues, lastAliveAt } = member;
  if (member.former) return { warn: false, label: 'no longer sharing' };
  if (issues.length > 0)
    return { warn: true, label: capitalizeFirst(issues.map(({ label }) => label).join(' · ')) };
  if (!lastAliveAt) return { warn: true, label: 'Never connected' };
  if (!member.online) return { warn: false, label: `Offline since ${formatLastSeen(lastAliveAt, nowMs)}` };
  const push = pushedToday
    ? `last push ${relativeTimeAgo(member.lastStagedAt, nowMs)}`
    : 'no activity yet today';
  return { warn: false, label: `Tracking · ${push}` };
}

/** Why a member's numbers may be short; nothing for one who is up to date. */
export function freshnessNote(member: RosterMember, today: string, timezone: string): string | undefined {
  const { name, blocksThrough } = member;
  if (member.former) return undefined;
  const pushDay = localDateInZone(member.lastStagedAt, timezone);
  if (!pushDay) return `${name} has never pushed`;
  const parts = pushDay < today ? [`last pushed ${formatDateKeyShort(pushDay)}`] : [];
  if (!blocksThrough) parts.push('has no ingested blocks');
  else if (blocksThrough < today) parts.push(`has blocks through ${formatDateKeyShort(blocksThrough)}`);
  return parts.length > 0 ? `${name} ${parts.join(' and ')}` : undefined;
}
