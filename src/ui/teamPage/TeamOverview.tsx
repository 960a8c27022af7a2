import { dayKeyInZone, formatCount, sumOf } from '@workmosaic/shared';
import { useMemo } from 'react';
import { Card, Placeholder } from '../kit/index.ts';
import { type TeamEntry, useAuthState, useTeamOwnerState } from '../state/index.ts';
import {
  memberMinutesAndTasks,
  mergedWorkMinutes,
  STABLE_EMPTY_LISTS,
  StatusDot,
  totalActiveMinutes,
} from '../teams/index.ts';
import { formatMinutesHM, localDateInZone } from '../time/index.ts';
import { useMinuteClock } from '../useMinuteClock.ts';
import { hasKeyProblem, WaitingBanner } from './banners.tsx';
import { type MemberLine, MembersCard } from './MembersCard.tsx';
import { PendingInvitesCard } from './PendingInvitesCard.tsx';
import { ClientReportsCard } from './reports/ClientReportsCard.tsx';
import { freshnessNote, memberStatusLabel, type RosterMember } from './roster.ts';
import type { TeamWeek } from './useTeamWeek.ts';

interface TeamOverviewProps {
  entry?: TeamEntry;
  week: TeamWeek;
  members: readonly RosterMember[];
  timezone: string;
  /** The member whose week was open last. */
  lastOpenedId?: string;
  onOpenMember: (memberUserId: string) => void;
}

/** Members who need attention come first. The others keep their order, so that no line jumps. */
function useMemberLines({ week, members, timezone }: TeamOverviewProps): MemberLine[] {
  const { blocks } = week.data ?? STABLE_EMPTY_LISTS;
  const { fromDate, toDate } = week.range;
  const nowMs = useMinuteClock();
  return useMemo(() => {
    const stats = memberMinutesAndTasks(blocks);
    const today = dayKeyInZone(nowMs, timezone);
    const lines = members.map((member) => ({
      member,
      status: memberStatusLabel(member, localDateInZone(member.lastStagedAt, timezone) === today, nowMs),
      title: freshnessNote(member, toDate, timezone),
      stats: stats.get(member.memberUserId),
      covered: (member.blocksThrough ?? '') >= fromDate,
    }));
    return lines.sort((a, b) => Number(b.status.warn) - Number(a.status.warn));
  }, [blocks, members, timezone, fromDate, toDate, nowMs]);
}

export function TeamOverview(props: TeamOverviewProps) {
  const { entry, week, members, timezone } = props;
  const { blocks, roster, invites } = week.data ?? STABLE_EMPTY_LISTS;
  const myEmail = useAuthState().user?.email;
  const refreshTeams = useTeamOwnerState().refresh;
  const lines = useMemberLines(props);
  const [worked, active] = useMemo(() => [mergedWorkMinutes(blocks), totalActiveMinutes(blocks)], [blocks]);
  const totals = {
    Worked: formatMinutesHM(worked),
    'Active time': formatMinutesHM(active),
    Tasks: formatCount(sumOf(lines, ({ stats }) => stats?.tasks ?? 0)),
    Members: formatCount(roster.length),
  };
  const needAttention = lines.filter(({ status }) => status.warn).length;
  const team = entry?.owned ?? entry?.managed;

  return (
    <>
      <dl className="grid grid-cols-2 gap-4 lg:grid-cols-4">
        {Object.entries(totals).map(([label, value]) => (
          <Card key={label} className="py-3">
            <dt className="text-12 text-soft">{label}</dt>
            <dd className="tabular font-semibold text-20">
              {week.data ? value : <Placeholder className="h-7 w-20" />}
            </dd>
          </Card>
        ))}
      </dl>
      {week.data?.ingestedThrough === null && roster.length > 0 && !hasKeyProblem(entry) && (
        <WaitingBanner
          memberCount={roster.length}
          isRefreshing={week.isRefreshing}
          onRefresh={week.refresh}
        />
      )}
      {team && (
        <ClientReportsCard
          teamId={team.team_id}
          reports={team.reports ?? []}
          members={week.data && members.filter(({ former }) => !former)}
          myEmail={myEmail}
          ownerEmail={entry?.owned ? myEmail : entry?.managed?.owner_email}
          timezone={timezone}
          onChanged={refreshTeams}
        />
      )}
      {needAttention > 0 && (
        <p className="flex items-center gap-2 px-4 text-warn">
          <StatusDot tone="amber" />
          {needAttention === 1 ? '1 member needs attention' : `${needAttention} members need attention`}
        </p>
      )}
      <PendingInvitesCard invites={invites} onChanged={week.refresh} />
      {!week.data && <Placeholder className="h-48" />}
      {lines.length > 0 && (
        <MembersCard lines={lines} lastOpenedId={props.lastOpenedId} onOpen={props.onOpenMember} />
      )}
    </>
  );
}
