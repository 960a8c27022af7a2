import type { Outcome } from '@workmosaic/shared';
import type {
  ManagedTeam,
  ManagedTeamRecord,
  OwnedTeam,
  OwnedTeamRecord,
  ReadTeamRecord,
  TeamKeyHealth,
  TeamMember,
  TeamRecord,
  TeamsState,
} from '../../bridge/channels/teams.ts';
import { fingerprint } from '../keys/crypto.ts';
import { findKey, KEYCHAIN_UNAVAILABLE } from '../keys/keyStore.ts';
import { ensureManagedKey } from '../keys/managedKey.ts';
import { memberState } from '../member/memberSetup.ts';
import { readBlocksThrough, readTeamName } from '../store/teamRange.ts';
import { teamLogoUrl } from '../teamClient.ts';
import { teamFile } from '../teamFiles.ts';
import type { TeamDesk } from './teamDesk.ts';

/** What every team screen is built on: the backend's answer, and how this computer fares with each team. */
export async function readTeamsState(desk: TeamDesk): Promise<Outcome<TeamsState>> {
  const answer = await desk.client().getMyTeams();
  if (!answer.success) return answer;
  const teams = answer.data;
  const owned = await Promise.all(teams.owned.map((team) => ownedTeam(desk, team)));
  const managed = await Promise.all(teams.managed.map((team) => managedTeam(desk, team)));
  if (managed.some(({ keyState }) => keyState === 'stored')) desk.kickLoops();
  // On a manager's computer they may be those of the owner, who shares it.
  const ownerKeys = managed.length > 0 ? [] : desk.keyStore.ids();
  return {
    success: true,
    owned,
    memberships: await Promise.all(
      teams.memberships.map(async (team) => ({ ...team, ...(await shown(team)) })),
    ),
    managed,
    invites: teams.managerInvites,
    memberInvites: teams.memberInvites,
    keyHealth: desk.keyStore.available()
      ? ([...owned, ...managed][0]?.keyHealth ?? null)
      : KEYCHAIN_UNAVAILABLE,
    staleOwnerTeams: ownerKeys
      .filter((id) => !owned.some(({ team_id }) => team_id === id))
      .map((id) => ({ team_id: id, name: readTeamName(teamFile(desk.userDataDir, id)) })),
  };
}

const shown = async ({ logo_path, public_key }: TeamRecord) => ({
  logo_url: teamLogoUrl(logo_path),
  fingerprint: await fingerprint(public_key),
});

function membersOf({ userDataDir, now }: TeamDesk, { team_id, members }: ReadTeamRecord): TeamMember[] {
  const through = readBlocksThrough(teamFile(userDataDir, team_id));
  return members.map((member) => ({
    ...member,
    ...memberState(member.setup, member.last_staged_at, now()),
    blocks_through: through.get(member.user_id) ?? null,
  }));
}

async function ownedTeam(desk: TeamDesk, team: OwnedTeamRecord): Promise<OwnedTeam> {
  return {
    ...team,
    ...(await shown(team)),
    keyHealth: (await findKey(desk.keyStore, team.team_id, team.public_key)).health,
    members: membersOf(desk, team),
    managers: await Promise.all(
      team.managers.map(async (manager) => ({
        ...manager,
        code: await fingerprint(manager.device_public_key),
      })),
    ),
  };
}

function healthOfKeyState(state: ManagedTeam['keyState']): TeamKeyHealth {
  if (state === KEYCHAIN_UNAVAILABLE) return state;
  return state === 'ok' || state === 'stored' ? 'ok' : 'missing';
}

/** Field by field: the sealed key is nothing for a page. */
async function managedTeam(desk: TeamDesk, team: ManagedTeamRecord): Promise<ManagedTeam> {
  const { manager_id, team_id, name, status, context, invites, reports, organization_name } = team;
  // With a keychain that works, what failed is the saving of the copy.
  const keyState = await ensureManagedKey({ ...desk, managed: team }).then(
    ({ state }) => state,
    () => (desk.keyStore.available() ? ('unopenable' as const) : KEYCHAIN_UNAVAILABLE),
  );
  return {
    manager_id,
    team_id,
    name,
    owner_email: team.owner_email ?? null,
    status,
    ...(await shown(team)),
    code: await fingerprint(team.device_public_key),
    keyState,
    keyHealth: healthOfKeyState(keyState),
    context,
    members: membersOf(desk, team),
    invites,
    reports,
    organization_name,
  };
}
