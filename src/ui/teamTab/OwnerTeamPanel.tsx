import { pluralize } from '@workmosaic/shared';
import { useState } from 'react';
import { toast } from 'sonner';
import type { OwnedTeam, TeamKeyHealth, TeamMember } from '../../bridge/channels/teams.ts';
import { accountDisplayName } from '../account/index.ts';
import { Button, Row } from '../kit/index.ts';
import { useAuthState } from '../state/index.ts';
import {
  type Confirmation,
  InviteMembersButton,
  type TeamAction,
  teamErrorMessage,
  useConfirmation,
  useTeamAction,
} from '../teams/index.ts';
import { TeamAdvancedSection, TeamContextCard, TeamHeaderCard } from './cards.tsx';
import { AddManagerPopover, KeyWarning, TeamSetupChecklist } from './ownerCards.tsx';
import {
  deletion,
  endOfOwnSharing,
  keyReplacement,
  managerRemoval,
  memberRemoval,
  promotion,
} from './ownerConfirmations.ts';
import { ReassignDialog } from './ReassignDialog.tsx';
import type { RefreshProps } from './refresh.ts';
import { SharePreviewDialog } from './SharePreviewDialog.tsx';
import { TeamLogoEditor } from './TeamLogoEditor.tsx';
import { type OwnerActions, TeamPeopleList } from './TeamPeopleList.tsx';

interface OwnerTeamPanelProps extends RefreshProps {
  owned: OwnedTeam;
  keyHealth: TeamKeyHealth | null;
  otherTeams: readonly OwnedTeam[];
  onInviteMembers: () => void;
}

function subtitleOf({ members, managers }: OwnedTeam): string {
  const active = managers.filter(({ status }) => status === 'active').length;
  return pluralize(members.length, 'member') + (active > 0 ? ` · ${pluralize(active, 'manager')}` : '');
}

export function OwnerTeamPanel({
  owned,
  keyHealth,
  otherTeams,
  onRefresh,
  onInviteMembers,
}: OwnerTeamPanelProps) {
  const { team_id: teamId, name, members } = owned;
  const { user } = useAuthState();
  const confirmation = useConfirmation();
  const { run, running } = useTeamAction({ toasts: true });
  const [isPreviewOpen, setPreviewOpen] = useState(false);
  const [reassigned, setReassigned] = useState<TeamMember>();

  const ask = (asked: Confirmation) => confirmation.ask({ ...asked, onDone: onRefresh });
  // A refusal means that the row shows an old state: then too the teams are read again.
  const runOnRow = (id: string, action: TeamAction) =>
    run({ ...action, onDone: onRefresh, onRefused: onRefresh }, id);
  const onJoined = () => {
    toast.success('Joined. Your timeline starts sharing from today.');
    return onRefresh();
  };
  // With this error the team is deleted all the same. This panel disappears, so a toast shows the error.
  const onDeletionRefused = (code: string) => {
    if (code !== 'local_wipe_incomplete') return;
    toast.error(teamErrorMessage(code));
    return onRefresh();
  };
  const replaceKey = () => ask(keyReplacement(owned));

  const owner: OwnerActions = {
    myId: user?.id,
    myName: accountDisplayName(user?.user_metadata?.full_name, user?.email),
    myAvatar: user?.user_metadata?.avatar_url,
    managers: owned.managers,
    busyId: running,
    includeMe: () =>
      run({ name: 'self_joined', call: (teams) => teams.joinOwnTeam(teamId), onDone: onJoined }, user?.id),
    previewMine: () => setPreviewOpen(true),
    stopSharingMine: () => ask(endOfOwnSharing(owned)),
    makeManager: (member) => ask(promotion(owned, member)),
    removeMember: (member) => ask(memberRemoval(owned, member)),
    reassignMember: otherTeams.length > 0 ? setReassigned : undefined,
    // Sends the very key whose code the owner has compared on the screen.
    confirmManager: ({ id, device_public_key }) =>
      runOnRow(id, {
        name: 'manager_confirmed',
        call: (teams) => teams.confirmManager(id, device_public_key ?? ''),
      }),
    removeManager: (manager) =>
      manager.status === 'invited'
        ? runOnRow(manager.id, managerRemoval(manager))
        : ask(managerRemoval(manager)),
  };

  return (
    <>
      <TeamSetupChecklist owned={owned} myId={user?.id} onInviteMembers={onInviteMembers} />
      <KeyWarning keyHealth={keyHealth} onFix={replaceKey} />
      <TeamHeaderCard
        name={name}
        mark={
          <TeamLogoEditor
            teamId={teamId}
            name={name}
            logoUrl={owned.logo_url}
            editable
            onChanged={onRefresh}
          />
        }
        subtitle={subtitleOf(owned)}
        people={members}
      >
        <InviteMembersButton onClick={onInviteMembers} />
        <AddManagerPopover owned={owned} onRefresh={onRefresh} />
      </TeamHeaderCard>
      <TeamPeopleList teamId={teamId} people={members} owner={owner} />
      <TeamContextCard teamId={teamId} context={owned.context} onSaved={onRefresh} />
      <TeamAdvancedSection fingerprint={owned.fingerprint}>
        <Row
          label="Replace team key"
          description="If you think the key was exposed. Members switch to the new key the next time their app runs."
          control={
            <Button disabled={keyHealth === 'keychain_unavailable'} onClick={replaceKey}>
              Replace key
            </Button>
          }
        />
        <Row
          label="Delete team"
          description="Members stop sharing, and the team's data on this computer is deleted."
          control={
            <Button look="danger" onClick={() => ask({ ...deletion(owned), onRefused: onDeletionRefused })}>
              Delete
            </Button>
          }
        />
      </TeamAdvancedSection>
      {isPreviewOpen && <SharePreviewDialog teamId={teamId} onClose={() => setPreviewOpen(false)} />}
      {reassigned && (
        <ReassignDialog
          member={reassigned}
          from={owned}
          otherTeams={otherTeams}
          onRefresh={onRefresh}
          onClose={() => setReassigned(undefined)}
        />
      )}
      {confirmation.dialog}
    </>
  );
}
