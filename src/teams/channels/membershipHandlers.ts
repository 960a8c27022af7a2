import { failed, listOf, orElse } from '@workmosaic/shared';
import { z } from 'zod';
import type { WipeReply } from '../../bridge/channels/teams.ts';
import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import { wipeLocalTeamState, wipeOwnedTeam } from '../store/localWipe.ts';
import { listKeyIds, TEAM_ID_RE } from '../teamFiles.ts';
import { catchFailure, fieldsOf, outcomeOf, type TeamDeps, TextArgument } from './teamDeps.ts';
import { readTeamsState } from './teamState.ts';

const Addresses = z
  .array(TextArgument)
  .catch([])
  .transform((emails) => emails.map((email) => email.trim()).filter(Boolean));

/** Requests about the account's teams: invitations, members, leaving and deletion. */
export function registerMembershipHandlers(registry: ChannelRegistry, deps: TeamDeps) {
  const { client, kickLoopsAfter } = deps;
  return registerHandlers(registry, {
    'teams:getState': () => catchFailure(readTeamsState(deps)),
    'teams:isLocalOwner': () => ({
      success: true,
      isOwner: orElse(() => listKeyIds(deps.userDataDir).some(deps.storeFile), false),
    }),
    'teams:kickIngest': async () => {
      await deps.services.teamLoops?.kickIngest();
      return { success: true };
    },
    'teams:joinOwnTeam': {
      args: [TextArgument],
      handle: (_sender, teamId) => kickLoopsAfter(fieldsOf(client().joinOwnTeam(teamId, deps.ownName()))),
    },
    'teams:inviteMembers': {
      args: [TextArgument, Addresses],
      handle: (_sender, teamId, emails) => kickLoopsAfter(catchFailure(inviteMembers(deps, teamId, emails))),
    },
    'teams:resendMemberInvite': {
      args: [TextArgument],
      handle: (_sender, inviteId) => kickLoopsAfter(catchFailure(resendInvite(deps, inviteId))),
    },
    'teams:acceptMemberInvite': {
      args: [TextArgument],
      handle: (_sender, inviteId) =>
        kickLoopsAfter(fieldsOf(client().acceptMemberInvite(inviteId, deps.ownName()))),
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
    'teams:deleteTeam': { args: [TextArgument], handle: (_sender, teamId) => deleteTeam(deps, teamId) },
    'teams:cleanupLocal': () => cleanUp(deps, null),
    'teams:cleanupTeam': {
      args: [TextArgument],
      handle: (_sender, teamId) => (TEAM_ID_RE.test(teamId) ? cleanUp(deps, teamId) : failed('bad_team')),
    },
  });
}

/** The invitations stand whether or not their mails go out. */
async function inviteMembers(deps: TeamDeps, teamId: string, emails: string[]) {
  const client = deps.client();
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

async function resendInvite(deps: TeamDeps, inviteId: string) {
  const mailed = await deps.client().sendMemberInviteEmails([inviteId]);
  if (!mailed.success) return mailed;
  const [result] = listOf(mailed.data.results);
  if (!result) return failed('no_result');
  if (result.status === 'error') return failed(result.error || 'send_failed');
  return { success: true as const, sent: result.status === 'sent' };
}

/** Removes the team's key and days from this computer too: nothing else would once the team is gone. */
async function deleteTeam(deps: TeamDeps, teamId: string): Promise<WipeReply> {
  if (!TEAM_ID_RE.test(teamId)) return failed('not_team_owner');
  const deleted = await deps.client().deleteTeam(teamId);
  return deleted.success ? wipeWithLoopsStopped(deps, () => wipeOwnedTeam(deps, teamId)) : deleted;
}

/**
 * Removes what this computer holds of one team that was deleted elsewhere, or of all teams. It can't be undone, so the
 * backend is asked first whether a team is left.
 */
async function cleanUp(deps: TeamDeps, teamId: string | null): Promise<WipeReply> {
  const answer = await deps.client().getMyTeams();
  if (!answer.success) return answer;
  const { owned, managed } = answer.data;
  if ([...owned, ...managed].some(({ team_id }) => !teamId || team_id === teamId))
    return failed('team_exists');
  return wipeWithLoopsStopped(deps, () => (teamId ? wipeOwnedTeam(deps, teamId) : wipeLocalTeamState(deps)));
}

/** Stops the loops, wipes and starts them again, all without an await: no pass can open a store in between. */
function wipeWithLoopsStopped(deps: TeamDeps, wipe: () => string[]): WipeReply {
  deps.services.teamLoops?.stop();
  const survivors = wipe();
  deps.restartTeamLoops();
  return survivors.length > 0 ? { ...failed('local_wipe_incomplete'), survivors } : { success: true };
}
