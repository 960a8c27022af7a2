import { type Outcome, orElse } from '@workmosaic/shared';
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
import { findTeamKey, isCompared, KEYCHAIN_UNAVAILABLE } from '../keys/keyStore.ts';
import { ensureManagedKey } from '../keys/managedKey.ts';
import { memberState } from '../member/memberSetup.ts';
import { readBlocksThrough, readTeamName } from '../store/teamRange.ts';
import { teamLogoUrl } from '../teamClient.ts';
import { ownerKeyIds, teamFile } from '../teamFiles.ts';
import type { TeamDeps } from './teamDeps.ts';

/** What every team screen shows: the backend's answer, with the state of each team's key and days on this computer. */
export async function readTeamsState(deps: TeamDeps): Promise<Outcome<TeamsState>> {
  const answer = await deps.client().getMyTeams();
  if (!answer.success) return answer;
  const teams = answer.data;
  const owned = await Promise.all(teams.owned.map((team) => ownedTeamOf(deps, team)));
  const managed = await Promise.all(teams.managed.map((team) => managedTeamOf(deps, team)));
  if (managed.some(({ keyState }) => keyState === 'stored')) deps.kickLoops();
  // A manager may share the computer with the team's owner, whose keys are no leftovers.
  const ownerKeys = managed.length > 0 ? [] : orElse(() => ownerKeyIds(deps.userDataDir), []);
  return {
    success: true,
    owned,
    memberships: await Promise.all(
      teams.memberships.map(async (team) => ({ ...team, ...(await displayFieldsOf(team)) })),
    ),
    managed,
    invites: teams.managerInvites,
    memberInvites: teams.memberInvites,
    keyHealth: (await deps.keyStore.available())
      ? ([...owned, ...managed][0]?.keyHealth ?? null)
      : KEYCHAIN_UNAVAILABLE,
    staleOwnerTeams: ownerKeys
      .filter((id) => !owned.some(({ team_id }) => team_id === id))
      .map((id) => ({ team_id: id, name: readTeamName(teamFile(deps.userDataDir, id)) })),
  };
}

const displayFieldsOf = async ({ logo_path, public_key }: TeamRecord) => ({
  logo_url: teamLogoUrl(logo_path),
  fingerprint: await fingerprint(public_key),
});

function membersOf({ userDataDir, now }: TeamDeps, { team_id, members }: ReadTeamRecord): TeamMember[] {
  const through = readBlocksThrough(teamFile(userDataDir, team_id));
  return members.map((member) => ({
    ...member,
    ...memberState(member.setup, member.last_staged_at, now()),
    blocks_through: through.get(member.user_id) ?? null,
  }));
}

async function ownedTeamOf(deps: TeamDeps, team: OwnedTeamRecord): Promise<OwnedTeam> {
  return {
    ...team,
    ...(await displayFieldsOf(team)),
    keyHealth: (await findTeamKey(deps, team.team_id, team.public_key)).health,
    members: membersOf(deps, team),
    managers: await Promise.all(
      team.managers.map(async (manager) => ({
        ...manager,
        code: await fingerprint(manager.device_public_key),
        // While that can't be read, the key can't be replaced either.
        isCompared: await isCompared(deps, manager).catch(() => true),
      })),
    ),
  };
}

function healthOfKeyState(state: ManagedTeam['keyState']): TeamKeyHealth {
  if (state === KEYCHAIN_UNAVAILABLE) return state;
  return state === 'ok' || state === 'stored' ? 'ok' : 'missing';
}

/** Takes over each field by name, so that the sealed team key never reaches a page. */
async function managedTeamOf(deps: TeamDeps, team: ManagedTeamRecord): Promise<ManagedTeam> {
  const { manager_id, team_id, name, status, context, invites, reports, organization_name } = team;
  // If the keychain works, the error came from saving the copy of the team's key.
  const keyState = await ensureManagedKey({ ...deps, managed: team }).then(
    ({ state }) => state,
    async () => ((await deps.keyStore.available()) ? ('unopenable' as const) : KEYCHAIN_UNAVAILABLE),
  );
  return {
    manager_id,
    team_id,
    name,
    owner_email: team.owner_email ?? null,
    status,
    ...(await displayFieldsOf(team)),
    code: await fingerprint(team.device_public_key),
    keyState,
    keyHealth: healthOfKeyState(keyState),
    context,
    members: membersOf(deps, team),
    invites,
    reports,
    organization_name,
  };
}
