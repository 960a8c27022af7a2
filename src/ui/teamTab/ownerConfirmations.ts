/** The owner's confirmations of a change, each with its request. */
import type { OwnedTeam, TeamManager, TeamMember } from '../../bridge/channels/teams.ts';
import type { Confirmation } from '../teams/index.ts';

function lostAccess({ managers }: OwnedTeam): string {
  const losers = managers.filter(({ status, isCompared }) => status === 'active' && !isCompared);
  if (losers.length === 0) return '';
  const names = new Intl.ListFormat('en').format(losers.map(({ email }) => email));
  return ` ${names} will lose access until you confirm them again, because this computer has no record that you compared codes.`;
}

export const keyReplacement = (team: OwnedTeam): Confirmation => ({
  title: 'Replace the team key?',
  text: `Members switch to the new key the next time their app runs, and their shared data is sent again.${lostAccess(team)}`,
  confirmLabel: 'Replace key',
  name: 'key_rotated',
  call: (teams) => teams.rotateKey(team.team_id),
});

export const deletion = ({ team_id, name }: OwnedTeam): Confirmation => ({
  title: 'Delete this team?',
  text: "Members stop sharing now. The team's shared data on Workmosaic's servers is deleted, and so are the team data and team key on this computer.",
  confirmLabel: 'Delete team',
  destructive: true,
  typeToConfirm: name,
  name: 'deleted',
  call: (teams) => teams.deleteTeam(team_id),
});

export const endOfOwnSharing = ({ team_id }: OwnedTeam): Confirmation => ({
  title: 'Stop sharing your time?',
  text: 'Your time stops appearing in team summaries. You still own and see the team.',
  confirmLabel: 'Stop sharing',
  destructive: true,
  name: 'left',
  call: (teams) => teams.leaveTeam(team_id),
});

export const promotion = ({ team_id }: OwnedTeam, { user_id, display_name }: TeamMember): Confirmation => ({
  title: `Make ${display_name} a manager?`,
  text: `${display_name} will see your team's timelines, like you, and can't change the team. Their app sets this up the next time it runs, then you confirm the code shown on their row.`,
  confirmLabel: 'Make manager',
  name: 'manager_promoted',
  call: (teams) => teams.makeManager(team_id, user_id),
});

export const memberRemoval = (
  { team_id }: OwnedTeam,
  { user_id, display_name }: TeamMember,
): Confirmation => ({
  title: `Remove ${display_name}?`,
  text: "They stop sharing now, and their shared data waiting on Workmosaic's servers is deleted. What's already on this computer stays until you delete the team.",
  confirmLabel: 'Remove',
  destructive: true,
  name: 'member_removed',
  call: (teams) => teams.removeMember(team_id, user_id),
});

export const managerRemoval = ({ id, email }: TeamManager): Confirmation => ({
  title: `Remove ${email}?`,
  text: `${email} loses access to new team data now, and their app deletes its copy the next time it runs. A copy saved elsewhere can't be recalled.`,
  confirmLabel: 'Remove',
  destructive: true,
  name: 'manager_removed',
  call: (teams) => teams.removeManager(id),
});
