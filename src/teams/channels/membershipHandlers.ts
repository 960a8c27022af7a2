import { failed, listOf, orElse } from '@workmosaic/shared';
import { z } from 'zod';
import type { WipeReply } from '../../bridge/channels/teams.ts';
import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import { wipeLocalTeamState, wipeOwnedTeam } from '../store/localWipe.ts';
import { listKeyIds, TEAM_ID_RE } from '../teamFiles.ts';
import { catchFailure, fieldsOf, outcomeOf, type TeamServices, TextArgument } from './teamServices.ts';
import { readTeamsState } from './teamState.ts';

const Addresses = z
  .array(TextArgument)
  .catch([])
  .transform((emails) => emails.map((email) => email.trim()).filter(Boolean));

/** Requests about the account's teams: invitations, members, leaving and deletion. */
export function registerMembershipHandlers(registry: ChannelRegistry, services: TeamServices) {
  const { client, kickLoopsAfter } = services;
  return registerHandlers(registry, {
    'teams:getState': () => catchFailure(readTeamsState(services)),
    'teams:isLocalOwner': () => ({
      success: true,
      isOwner: orElse(() => listKeyIds(services.userDataDir).some(services.storeFile), false),
    }),
    'teams:kickIngest': async () => {
      await services.getTeamLoops()?.kickIngest();
      return { success: true };
    },
    'teams:joinOwnTeam': {
      args: [TextArgument],
      handle: (_sender, teamId) => kickLoopsAfter(fieldsOf(client().joinOwnTeam(teamId, services.ownName()))),
    },
    'teams:inviteMembers': {
      args: [TextArgument, Addresses],
      handle: (_sender, teamId, emails) =>
        kickLoopsAfter(catchFailure(inviteMembers(services, teamId, emails))),
    },
    'teams:resendMemberInvite': {
      args: [TextArgument],
      handle: (_sender, inviteId) => kickLoopsAfter(catchFailure(resendInvite(services, inviteId))),
    },
    'teams:acceptMemberInvite': {
      args: [TextArgument],
      handle: (_sender, inviteId) =>
        kickLoopsAfter(fieldsOf(client().acceptMemberInvite(inviteId, services.ownName()))),
    },
    'teams:declineMemberInvite': {
      args: [TextArgument],
      handle: (_sender, inviteId) => kickLoopsAfter(outcomeOf(client().declineMemberInvite(inviteId))),
    },
    'teams:revokeMemberInvite': {
      args: [TextArgument],
      handle: (_sender, inviteId) => kickLoopsAfter(outcomeOf(client().revokeMemberInvite(inviteId))),
    },
    'teams:setDisplayName': {
      args: [TextArgument, TextArgument],
      handle: (_sender, teamId, name) => kickLoopsAfter(outcomeOf(client().setDisplayName(teamId, name))),
    },
    'teams:leaveTeam': {
      args: [TextArgument],
      handle: (_sender, teamId) => kickLoopsAfter(outcomeOf(client().leaveTeam(teamId))),
    },
    'teams:removeMember': {
      args: [TextArgument, TextArgument],
      handle: (_sender, teamId, userId) => kickLoopsAfter(outcomeOf(client().removeMember(teamId, userId))),
    },
    'teams:reassignMember': {
      args: [TextArgument, TextArgument, TextArgument],
      handle: (_sender, from, to, userId) =>
        kickLoopsAfter(outcomeOf(client().reassignMember(from, to, userId))),
    },
    'teams:deleteTeam': { args: [TextArgument], handle: (_sender, teamId) => deleteTeam(services, teamId) },
    'teams:cleanupLocal': () => cleanUp(services, null),
    'teams:cleanupTeam': {
      args: [TextArgument],
      handle: (_sender, teamId) => (TEAM_ID_RE.test(teamId) ? cleanUp(services, teamId) : failed('bad_team')),
    },
  });
}

/** The invitations stand whether or not their mails go out. */
async function inviteMembers(services: TeamServices, teamId: string, emails: string[]) {
  const client = services.client();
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

async function resendInvite(services: TeamServices, inviteId: string) {
  const mailed = await services.client().sendMemberInviteEmails([inviteId]);
  if (!mailed.success) return mailed;
  const [result] = listOf(mailed.data.results);
  if (!result) return failed('no_result');
  if (result.status === 'error') return failed(result.error || 'send_failed');
  return { success: true as const, sent: result.status === 'sent' };
}

/** Removes the team's key and days from this computer too: nothing else would once the team is gone. */
async function deleteTeam(services: TeamServices, teamId: string): Promise<WipeReply> {
  if (!TEAM_ID_RE.test(teamId)) return failed('not_team_owner');
  const deleted = await services.client().deleteTeam(teamId);
  return deleted.success ? wipeWithLoopsStopped(services, () => wipeOwnedTeam(services, teamId)) : deleted;
}

/**
 * Removes what this computer holds of one team that was deleted elsewhere, or of all teams. It can't be undone, so the
 * backend is asked first whether a team is left.
 */
async function cleanUp(services: TeamServices, teamId: string | null): Promise<WipeReply> {
  const answer = await services.client().getMyTeams();
  if (!answer.success) return answer;
  const { owned, managed } = answer.data;
  if ([...owned, ...managed].some(({ team_id }) => !teamId || team_id === teamId))
    return failed('team_exists');
  return wipeWithLoopsStopped(services, () =>
    teamId ? wipeOwnedTeam(services, teamId) : wipeLocalTeamState(services),
  );
}

/** Stops the loops, wipes and starts them again, all without an await: no pass can open a store in between. */
function wipeWithLoopsStopped(services: TeamServices, wipe: () => string[]): WipeReply {
  services.getTeamLoops()?.stop();
  const survivors = wipe();
  services.restartTeamLoops();
  return survivors.length > 0 ? { ...failed('local_wipe_incomplete'), survivors } : { success: true };
}
