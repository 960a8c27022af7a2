import { pluralize } from '@workmosaic/shared';
import type { ManagedTeam } from '../../bridge/channels/teams.ts';
import { Button, Code, Row } from '../kit/index.ts';
import {
  ErrorLine,
  InviteMembersButton,
  KEYCHAIN_UNAVAILABLE_MESSAGE,
  useConfirmation,
  useTeamAction,
} from '../teams/index.ts';
import { TeamAdvancedSection, TeamContextCard, TeamHeaderCard } from './cards.tsx';
import { managerView, ownerOf } from './managerView.ts';
import type { RefreshProps } from './refresh.ts';
import { TeamLogoEditor } from './TeamLogoEditor.tsx';
import { TeamPeopleList } from './TeamPeopleList.tsx';

const LEAVING = 'You stop seeing this team, and its data on this computer is deleted.';

function statusOf(managed: ManagedTeam) {
  return {
    reading: `You manage this team · ${pluralize(managed.members.length, 'member')}`,
    no_keychain: KEYCHAIN_UNAVAILABLE_MESSAGE,
    waiting: (
      <>
        Waiting for {ownerOf(managed)} to confirm. Your code:{' '}
        <span className="whitespace-nowrap text-text">
          <Code>{managed.code}</Code>
        </span>
      </>
    ),
    not_set_up: `This computer can't read the team yet. Set it up, and ${ownerOf(managed)} confirms it.`,
  }[managerView(managed)];
}

export function ManagerTeamPanel(
  props: RefreshProps & { managed: ManagedTeam; onInviteMembers: () => void },
) {
  const { managed, onRefresh } = props;
  const { team_id: teamId, name, members } = managed;
  const { run, busy, error } = useTeamAction();
  const { ask, dialog } = useConfirmation();
  const view = managerView(managed);
  const [isReading, isActive] = [view === 'reading', managed.status === 'active'];

  const setUp = () =>
    run({
      name: 'manager_setup',
      call: (teams) => teams.acceptManagerInvite(managed.manager_id),
      onDone: onRefresh,
    });
  const leave = () =>
    ask({
      title: `Leave ${name}?`,
      text: LEAVING,
      confirmLabel: 'Leave',
      destructive: true,
      name: 'manager_left',
      call: (teams) => teams.leaveAsManager(teamId),
      onDone: onRefresh,
    });

  return (
    <>
      <TeamHeaderCard
        name={name}
        mark={
          <TeamLogoEditor
            teamId={teamId}
            name={name}
            logoUrl={managed.logo_url}
            editable={isActive}
            onChanged={onRefresh}
          />
        }
        subtitle={statusOf(managed)}
        people={isReading ? members : []}
      >
        {isReading && <InviteMembersButton onClick={props.onInviteMembers} />}
        {view === 'not_set_up' && (
          <Button look="primary" busy={busy} onClick={setUp}>
            {busy ? 'Setting up...' : 'Set up this computer'}
          </Button>
        )}
      </TeamHeaderCard>
      <ErrorLine>{error}</ErrorLine>
      {isReading && <TeamPeopleList teamId={teamId} people={members} />}
      {isActive && <TeamContextCard teamId={teamId} context={managed.context} onSaved={onRefresh} />}
      <TeamAdvancedSection fingerprint={isReading ? managed.fingerprint : null}>
        <Row
          label="Leave"
          description={LEAVING}
          control={
            <Button look="danger" disabled={busy} onClick={leave}>
              Leave
            </Button>
          }
        />
      </TeamAdvancedSection>
      {dialog}
    </>
  );
}
