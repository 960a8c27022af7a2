import { failed, listOf } from '@workmosaic/shared';
import { z } from 'zod';
import type { WipeReply } from '../../bridge/channels/teams.ts';
import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import { wipeLocalTeamState, wipeOwnedTeam } from '../store/localWipe.ts';
import { listKeyIds, TEAM_ID_RE } from '../teamFiles.ts';
import { fieldsOf, outcomeOf, replying, type TeamDesk, text } from './teamDesk.ts';
import { readTeamsState } from './teamState.ts';

const Addresses = z
  .array(text)
  .catch([])
  .transform((emails) => emails.map((email) => email.trim()).filter(Boolean));

/** The account's teams, who is on them, and their end. */
export function registerMembershipHandlers(registry: ChannelRegistry, desk: TeamDesk) {
  const { client, kicking } = desk;
  return registerHandlers(registry, {
    'teams:getState': () => replying(readTeamsState(desk)),
    'teams:isLocalOwner': () => ({
      success: true,
      isOwner: listKeyIds(desk.userDataDir).some(desk.storeFile),
    }),
    'teams:kickIngest': async () => {
      await desk.getTeamLoops()?.kickIngest();
      return { success: true };
    },
    'teams:joinOwnTeam': {
      args: [text],
      handle: (_sender, teamId) => kicking(fieldsOf(client().joinOwnTeam(teamId, desk.ownName()))),
    },
    'teams:inviteMembers': {
      args: [text, Addresses],
      handle: (_sender, teamId, emails) => kicking(replying(inviteMembers(desk, teamId, emails))),
    },
    'teams:resendMemberInvite': {
      args: [text],
      handle: (_sender, inviteId) => kicking(replying(resendInvite(desk, inviteId))),
    },
    'teams:acceptMemberInvite': {
      args: [text],
      handle: (_sender, inviteId) => kicking(fieldsOf(client().acceptMemberInvite(inviteId, desk.ownName()))),
    },
    'teams:declineMemberInvite': {
      args: [text],
      handle: (_sender, inviteId) => kicking(outcomeOf(client().declineMemberInvite(inviteId))),
    },
    'teams:revokeMemberInvite': {
      args: [text],
      handle: (_sender, inviteId) => kicking(outcomeOf(client().revokeMemberInvite(inviteId))),
    },
    'teams:setDisplayName': {
      args: [text, text],
      handle: (_sender, teamId, name) => kicking(outcomeOf(client().setDisplayName(teamId, name))),
    },
    'teams:leaveTeam': {
      args: [text],
      handle: (_sender, teamId) => kicking(outcomeOf(client().leaveTeam(teamId))),
    },
    'teams:removeMember': {
      args: [text, text],
      handle: (_sender, teamId, userId) => kicking(outcomeOf(client().removeMember(teamId, userId))),
    },
    'teams:reassignMember': {
      args: [text, text, text],
      handle: (_sender, from, to, userId) => kicking(outcomeOf(client().reassignMember(from, to, userId))),
    },
    'teams:deleteTeam': { args: [text], handle: (_sender, teamId) => deleteTeam(desk, teamId) },
    'teams:cleanupLocal': () => cleanUp(desk, null),
    'teams:cleanupTeam': {
      args: [text],
      handle: (_sender, teamId) => (TEAM_ID_RE.test(teamId) ? cleanUp(desk, teamId) : failed('bad_team')),
    },
  });
}

/** The invitations stand whether or not their mails go out. */
async function inviteMembers(desk: TeamDesk, teamId: string, emails: string[]) {
  const client = desk.client();
  const invited = await client.inviteMembers(teamId, emails);
  if (!invited.success) return invited;
  const results = listOf(invited.data);
  const ids = results.flatMap(({ status, invite_id }) => (status === 'invited' && invite_id) || []);
  const mailed = ids.length > 0 ? await client.sendMemberInviteEmails(ids) : null;
  const sent = listOf(mailed?.success ? mailed.data.results : null).filter(({ status }) => status === 'sent');
  return {
    success: true as const,
    results: results.map((result) => ({
      ...result,
      emailed: sent.some(({ invite_id }) => invite_id === result.invite_id),
    })),
  };
}

async function resendInvite(desk: TeamDesk, inviteId: string) {
  const mailed = await desk.client().sendMemberInviteEmails([inviteId]);
  if (!mailed.success) return mailed;
  const [result] = listOf(mailed.data.results);
  if (!result) return failed('no_result');
  if (result.status === 'error') return failed(result.error || 'send_failed');
  return { success: true as const, sent: result.status === 'sent' };
}

/** Nothing else would ever remove the key and the days of a team that is gone. */
async function deleteTeam(desk: TeamDesk, teamId: string): Promise<WipeReply> {
  if (!TEAM_ID_RE.test(teamId)) return failed('not_team_owner');
  const deleted = await desk.client().deleteTeam(teamId);
  return deleted.success ? betweenLoops(desk, () => wipeOwnedTeam(desk, teamId)) : deleted;
}

/** Of one team that was deleted elsewhere, or of all. It can't be undone, so the backend is asked first. */
async function cleanUp(desk: TeamDesk, teamId: string | null): Promise<WipeReply> {
  const answer = await desk.client().getMyTeams();
  if (!answer.success) return answer;
  const { owned, managed } = answer.data;
  if ([...owned, ...managed].some(({ team_id }) => !teamId || team_id === teamId))
    return failed('team_exists');
  return betweenLoops(desk, () => (teamId ? wipeOwnedTeam(desk, teamId) : wipeLocalTeamState(desk)));
}

/** Without a wait, so that no pass can open a store in between. */
function betweenLoops(desk: TeamDesk, wipe: () => string[]): WipeReply {
  desk.getTeamLoops()?.stop();
  const survivors = wipe();
  desk.restartTeamLoops();
  return survivors.length > 0 ? { ...failed('local_wipe_incomplete'), survivors } : { success: true };
}
