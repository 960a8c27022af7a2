import { failed, messageOf, type Outcome } from '@workmosaic/shared';
import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import { generateKeypair, PUBLIC_KEY_RE, seal } from '../keys/crypto.ts';
import { findKey, KEYCHAIN_UNAVAILABLE } from '../keys/keyStore.ts';
import { acceptManagerInvite } from '../keys/managerInvite.ts';
import { outcomeOf, replying, type TeamDesk, text } from './teamDesk.ts';

/** A team's key from its making to its managers. No private key is ever part of a reply. */
export function registerKeyHandlers(registry: ChannelRegistry, desk: TeamDesk) {
  const { client, kicking } = desk;
  let lastLocked: Promise<unknown> = Promise.resolve();

  /** A confirmation must not seal a key that is just being replaced. */
  function withKeyLock(operation: () => Promise<Outcome>): Promise<Outcome> {
    const reply = replying(lastLocked.then(operation));
    lastLocked = reply;
    return reply;
  }

  return registerHandlers(registry, {
    'teams:createTeam': {
      args: [text],
      handle: (_sender, name) => kicking(replying(createTeam(desk, name))),
    },
    'teams:rotateKey': {
      args: [text],
      handle: (_sender, teamId) => kicking(withKeyLock(() => rotateKey(desk, teamId))),
    },
    'teams:inviteManager': {
      args: [text, text],
      handle: (_sender, teamId, email) => replying(inviteManager(desk, teamId, email)),
    },
    'teams:makeManager': {
      args: [text, text],
      handle: (_sender, teamId, userId) => outcomeOf(client().inviteMemberAsManager(teamId, userId)),
    },
    'teams:acceptManagerInvite': {
      args: [text],
      handle: (_sender, managerId) => replying(acceptManagerInvite({ ...desk, client: client(), managerId })),
    },
    'teams:confirmManager': {
      args: [text, text],
      handle: (_sender, managerId, deviceKey) =>
        withKeyLock(() => confirmManager(desk, managerId, deviceKey)),
    },
    'teams:removeManager': {
      args: [text],
      handle: (_sender, managerId) => outcomeOf(client().removeManager(managerId)),
    },
    'teams:leaveAsManager': {
      args: [text],
      handle: (_sender, teamId) => kicking(outcomeOf(client().leaveAsManager(teamId))),
    },
  });
}

/** The backend has the public half by now. The key's health shows what went wrong, and a new key mends it. */
function keepTeamKey({ keyStore }: TeamDesk, teamId: string, privateKey: Uint8Array): void {
  try {
    keyStore.save(teamId, privateKey);
  } catch (error) {
    console.warn('[teams] team key not saved:', messageOf(error));
  }
}

async function createTeam(desk: TeamDesk, name: string): Promise<Outcome<{ team_id: string }>> {
  if (!desk.keyStore.available()) return failed(KEYCHAIN_UNAVAILABLE);
  const client = desk.client();
  const { publicKey, privateKey } = await generateKeypair();
  const created = await client.createTeam(name, publicKey);
  if (!created.success) return created;
  keepTeamKey(desk, created.data.team_id, privateKey);
  return { success: true, team_id: created.data.team_id };
}

/** Confirmed managers get the new key in the same call, so none is ever left without it. */
async function rotateKey(desk: TeamDesk, teamId: string): Promise<Outcome> {
  if (!desk.keyStore.available()) return failed(KEYCHAIN_UNAVAILABLE);
  const client = desk.client();
  const teams = await client.getMyTeams();
  if (!teams.success) return teams;
  const team = teams.data.owned.find(({ team_id }) => team_id === teamId);
  if (!team) return failed('not_team_owner');
  const { publicKey, privateKey } = await generateKeypair();
  const managerKeys = await Promise.all(
    team.managers
      .filter(({ status }) => status === 'active')
      .map(async ({ id, device_public_key }) => ({
        manager_id: id,
        wrapped_team_key: await seal(privateKey, device_public_key ?? ''),
      })),
  );
  const rotated = await client.rotateKey(teamId, publicKey, managerKeys);
  if (!rotated.success) return rotated;
  keepTeamKey(desk, teamId, privateKey);
  return { success: true };
}

/** The invitation stands whether or not its mail goes out. */
async function inviteManager(
  desk: TeamDesk,
  teamId: string,
  email: string,
): Promise<Outcome<{ emailed: boolean }>> {
  const client = desk.client();
  const invited = await client.inviteManager(teamId, email);
  if (!invited.success) return invited;
  const mailed = await client.sendManagerInviteEmail(invited.data.manager_id);
  return { success: true, emailed: mailed.success && mailed.data.sent === true };
}

/** Seals to the key whose code the owner has compared, never to what the backend names by now. */
async function confirmManager(desk: TeamDesk, managerId: string, deviceKey: string): Promise<Outcome> {
  if (!desk.keyStore.available()) return failed(KEYCHAIN_UNAVAILABLE);
  if (!PUBLIC_KEY_RE.test(deviceKey)) return failed('bad_public_key');
  const client = desk.client();
  const teams = await client.getMyTeams();
  if (!teams.success) return teams;
  const team = teams.data.owned.find(({ managers }) => managers.some(({ id }) => id === managerId));
  if (!team) return failed('manager_not_found');
  const { privateKey } = await findKey(desk.keyStore, team.team_id, team.public_key);
  if (!privateKey) return failed('team_key_unavailable');
  return outcomeOf(
    client.confirmManager(managerId, await seal(privateKey, deviceKey), deviceKey, team.public_key),
  );
}
