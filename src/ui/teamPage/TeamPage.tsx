import { hostTimezone } from '@workmosaic/shared';
import { RefreshCw, Sparkles, Users } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { Navigate, useLocation, useNavigate } from 'react-router-dom';
import { Button, Card, cx, Notice, PageHeader } from '../kit/index.ts';
import { ConnectAiMenu } from '../settings/index.ts';
import { type TeamEntry, useSettingsState, useTeamOwnerState } from '../state/index.ts';
import { captureTeamsAction, InviteMembersButton, STABLE_EMPTY_LISTS } from '../teams/index.ts';
import { useChosenDay } from '../timeline/index.ts';
import { useOnDemand } from '../useOnDemand.ts';
import { KeyBanner, ReadFailureBanner } from './banners.tsx';
import { DeletedTeamPage } from './DeletedTeamPage.tsx';
import { InviteMembersDialog } from './InviteMembersDialog.tsx';
import { buildTeamRoster } from './roster.ts';
import { TeamOverview } from './TeamOverview.tsx';
import { useTeamWeek } from './useTeamWeek.ts';

/** Loaded on demand, because it brings the calendar along, which the overview doesn't need. */
const loadMemberView = () => import('./MemberView.tsx');

/** The page of a team's readers. Until the backend has answered, a key on this computer is reason enough to show it. */
export function TeamPage({ routeTeamId }: { routeTeamId?: string }) {
  const { probed, isAnswered, showNav, teamGone, serverOwner, teams, refresh } = useTeamOwnerState();
  const { state } = useLocation();
  const entry = routeTeamId ? teams.find(({ team_id }) => team_id === routeTeamId) : teams[0];
  if (!probed || (!showNav && !isAnswered)) return null;
  if (teamGone) return <DeletedTeamPage onDone={refresh} />;
  if (!showNav || (serverOwner && !entry)) return <Navigate to="/" replace />;
  if (!routeTeamId && teams.length > 1)
    return <Navigate to={`/team/${teams[0].team_id}`} state={state} replace />;
  return <TeamDashboard teamId={routeTeamId ?? entry?.team_id} entry={entry} />;
}

/** Opens the dialog when the Team tab leads here with `invite` in the location's state, which is then cleared. */
function useInviteDialog() {
  const { state, pathname } = useLocation();
  const navigate = useNavigate();
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    if (!state?.invite) return;
    setOpen(true);
    void navigate(pathname, { replace: true });
  }, [state, pathname, navigate]);
  return [isOpen, setOpen] as const;
}

function TeamDashboard({ teamId, entry }: { teamId?: string; entry?: TeamEntry }) {
  const timezone = useSettingsState().settings.timezone || hostTimezone();
  const week = useTeamWeek(teamId);
  const { blocks, roster, invites } = week.data ?? STABLE_EMPTY_LISTS;
  const [isInviting, setInviting] = useInviteDialog();
  const [memberId, setMemberId] = useState<string>();
  const [date, setDate] = useChosenDay();
  const memberView = useOnDemand(loadMemberView, memberId !== undefined);
  const lastOpened = useRef<string>(undefined);
  useEffect(() => captureTeamsAction('dashboard_opened', true), []);

  const people = (entry?.owned ?? entry?.managed)?.members;
  const members = useMemo(() => {
    const avatars = new Map(people?.map(({ user_id, avatar_url }) => [user_id, avatar_url]));
    return buildTeamRoster(roster, blocks, avatars);
  }, [roster, blocks, people]);
  const openMember = useCallback((id: string) => {
    captureTeamsAction('member_flipped', true);
    lastOpened.current = id;
    setMemberId(id);
  }, []);
  const member = memberView && members.find(({ memberUserId }) => memberUserId === memberId);
  const isEmpty = week.data && members.length + invites.length === 0;
  const invite = () => setInviting(true);

  return (
    <div className={cx('page-frame', member ? 'lg:h-full' : 'max-w-300')}>
      <PageHeader title={entry?.name ?? 'Team'} detail={!member && 'Last 7 days'}>
        {!member && !isEmpty && <InviteMembersButton title="Invite members by email" onClick={invite} />}
        <Button
          title="Kick an ingest pass and refetch"
          icon={<RefreshCw />}
          busy={week.isRefreshing}
          onClick={week.refresh}
        >
          Refresh
        </Button>
        <ConnectAiMenu target="team" icon={<Sparkles />}>
          Connect to AI
        </ConnectAiMenu>
      </PageHeader>
      <KeyBanner entry={entry} />
      {week.failed && <ReadFailureBanner />}
      {isEmpty && (
        <Card>
          <Notice icon={<Users />} title="No members yet" action={<InviteMembersButton onClick={invite} />}>
            Invite members by email. They appear here once they sign in.
          </Notice>
        </Card>
      )}
      {member && (
        <memberView.MemberView
          key={member.memberUserId}
          {...{ teamId, member, week, timezone, date }}
          onDateChange={setDate}
          onBack={() => setMemberId(undefined)}
        />
      )}
      {!member && !isEmpty && (week.data || !week.failed) && (
        <>
          <TeamOverview
            {...{ entry, week, members, timezone }}
            lastOpenedId={lastOpened.current}
            onOpenMember={openMember}
          />
          <p className="text-12 text-faint">
            Worked and active time over the last 7 days, shown in {timezone}
          </p>
        </>
      )}
      {isInviting && (
        <InviteMembersDialog
          teamId={teamId ?? ''}
          onInvited={week.refresh}
          onClose={() => setInviting(false)}
        />
      )}
    </div>
  );
}
