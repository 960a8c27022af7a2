import type { SupabaseClient } from '@supabase/supabase-js';
import { failed, type Outcome } from '@workmosaic/shared';
import { callListProcedure, getSupabaseClient } from '../auth/index.ts';
import type {
  AiKeyTestResult,
  InviteResult,
  ReportDefinition,
  SetupReport,
  TeamReport,
} from '../bridge/channels/teams.ts';
import { appConfig } from '../utils/appConfig.ts';
import {
  callEdgeFunction,
  type EdgeCallError,
  isEmptyAnswer,
  type TokenHolder,
} from '../utils/callEdgeFunction.ts';
import { type MyTeams, readMyTeams } from './myTeams.ts';

export const SIGNED_OUT = 'no_valid_token';
const UNREACHABLE = 'backend_unreachable';
const LOGO_BUCKET = 'team-logos';
const LOGO_EXTENSIONS = new Map([
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/webp', 'webp'],
]);
const MAIL_LIMIT_MS = 20_000;
const MAIL_LIMIT_EACH_MS = 200;
const AI_TEST_LIMIT_MS = 60_000;
const AI_CLEAR_LIMIT_MS = 20_000;
/** The backend waits for a language model and for the mail service. */
const REPORT_LIMIT_MS = 150_000;

/** A refusal's `error` is the backend's own code. */
export type Answer<Data = unknown> = Outcome<{ data: Data }>;
export type TeamClient = ReturnType<typeof createTeamClient>;

export interface RelayRow {
  member_user_id: string;
  local_date: string;
  ciphertext: string;
  staged_at: string;
}

export interface TeamSession extends TokenHolder {
  /** Whether the backend has ended the session. */
  isSessionDead(): boolean;
}

interface Needs {
  authManager: TeamSession | undefined;
  /** Calls go out under this person's session or not at all, whoever signs in while one waits. */
  userId?: string;
  getClient?: () => SupabaseClient | null;
  callEdge?: typeof callEdgeFunction;
  now?: () => number;
}

export const teamLogoUrl = (path: string | null | undefined): string | null =>
  path ? `${appConfig.supabaseUrl}/storage/v1/object/public/${LOGO_BUCKET}/${path}` : null;

/**
 * Whether an answer is the backend's own. One without the expected field, or with nothing but a message where no field
 * is expected, came from somewhere on the way, such as a proxy under maintenance. The request was never carried out.
 */
function isFromBackend<Data>(data: Data, expectedField?: keyof Data): boolean {
  if (typeof data !== 'object' || data === null) return !expectedField;
  if (expectedField) return (data[expectedField] ?? null) !== null;
  return !isEmptyAnswer(data) && !('error' in data);
}

/** Everything that teams ask of the backend. It keeps no state, retries nothing and never throws. */
export function createTeamClient({
  authManager,
  userId,
  getClient = getSupabaseClient,
  callEdge = callEdgeFunction,
  now = Date.now,
}: Needs) {
  /** Why there is no valid token: in an outage it can't be renewed, though the person is signed in. */
  const withoutToken = () =>
    failed(authManager?.getSession() && !authManager.isSessionDead() ? UNREACHABLE : SIGNED_OUT);

  async function withSession<Data>(
    ask: (client: SupabaseClient, token: string) => PromiseLike<{ data: unknown; error: Error | null }>,
  ): Promise<Answer<Data>> {
    try {
      if (!(await authManager?.ensureValidToken())) return withoutToken();
      const session = authManager?.getSession();
      if (!session?.access_token || (userId && session.user?.id !== userId)) return failed(SIGNED_OUT);
      const client = getClient();
      if (!client) return failed('no_supabase_client');
      const { data, error } = await ask(client, session.access_token);
      return error ? failed(error.message) : { success: true, data: data as Data };
    } catch (error) {
      return failed(error);
    }
  }

  /** Sends the token that was just checked. By itself the data client would fetch one later, perhaps another person's. */
  async function callProcedure<Data>(
    procedure: string,
    parameters: object = {},
    expectedField?: keyof Data,
  ): Promise<Answer<Data>> {
    const answer = await withSession<Data>((client, token) =>
      client.rpc(procedure, parameters).setHeader('Authorization', `Bearer ${token}`),
    );
    return answer.success && !isFromBackend(answer.data, expectedField) ? failed('bad_answer') : answer;
  }

  const callFunction = <Data>(
    name: string,
    body: object,
    timeoutMs: number,
    expectedField?: keyof Data,
  ): Promise<Answer<Data>> =>
    callEdge<Data | null>(authManager, name, { body, timeoutMs, expectedUserId: userId }).then(
      (answer) => {
        const data = answer ?? ({} as Data);
        const isOwn = !expectedField || isFromBackend(data, expectedField);
        return isOwn ? { success: true, data } : failed('bad_answer');
      },
      (error: EdgeCallError) => (error.code === 'auth_dead' ? withoutToken() : failed(error)),
    );

  const withLogoBucket = <Data>(
    ask: (bucket: ReturnType<SupabaseClient['storage']['from']>) => PromiseLike<{
      data: unknown;
      error: Error | null;
    }>,
  ) => withSession<Data>((client) => ask(client.storage.from(LOGO_BUCKET)));

  const pointAtLogo = (teamId: string, path: string | null) =>
    callProcedure('set_team_logo', { p_team_id: teamId, p_path: path });

  /** A picture that can't be removed now is removed with the next change of the logo. */
  async function pruneLogos(teamId: string, keep?: string): Promise<void> {
    const listed = await withLogoBucket<{ name: string }[] | null>((bucket) => bucket.list(teamId));
    const paths = ((listed.success && listed.data) || []).map(({ name }) => `${teamId}/${name}`);
    const old = paths.filter((path) => path !== keep);
    if (old.length > 0) await withLogoBucket((bucket) => bucket.remove(old));
  }

  return {
    async getMyTeams(): Promise<Answer<MyTeams>> {
      const answer = await callProcedure('get_my_teams');
      if (!answer.success) return answer;
      const data = readMyTeams(answer.data);
      return data ? { success: true, data } : failed('bad_answer');
    },
    createTeam: (name: string, publicKey: string) =>
      callProcedure<{ team_id: string }>('create_team', { p_name: name, p_public_key: publicKey }, 'team_id'),
    deleteTeam: (teamId: string) => callProcedure('delete_team', { p_team_id: teamId }),
    setContext: (teamId: string, context: string) =>
      callProcedure('set_team_context', { p_team_id: teamId, p_context: context }),

    // Members
    inviteMembers: (teamId: string, emails: string[]) =>
      callProcedure<InviteResult[]>('invite_members', { p_team_id: teamId, p_emails: emails }, 'length'),
    sendMemberInviteEmails: (inviteIds: string[]) =>
      callFunction<{ results?: { invite_id: string; status: string; error?: string }[] }>(
        'member-invite-email',
        { invite_ids: inviteIds },
        MAIL_LIMIT_MS + MAIL_LIMIT_EACH_MS * inviteIds.length,
      ),
    revokeMemberInvite: (inviteId: string) =>
      callProcedure('revoke_member_invite', { p_invite_id: inviteId }),
    declineMemberInvite: (inviteId: string) =>
      callProcedure('decline_member_invite', { p_invite_id: inviteId }),
    acceptMemberInvite: (inviteId: string, displayName: string) =>
      callProcedure<{ team_id: string }>(
        'accept_member_invite',
        {
          p_invite_id: inviteId,
          p_display_name: displayName,
        },
        'team_id',
      ),
    joinOwnTeam: (teamId: string, displayName: string) =>
      callProcedure<{ team_id: string }>(
        'join_own_team',
        { p_team_id: teamId, p_display_name: displayName },
        'team_id',
      ),
    setDisplayName: (teamId: string, displayName: string) =>
      callProcedure('set_member_display_name', { p_team_id: teamId, p_display_name: displayName }),
    reportSetup: (teamId: string, setup: SetupReport) =>
      callProcedure('report_member_setup', { p_team_id: teamId, p_setup: setup }),
    leaveTeam: (teamId: string) => callProcedure('leave_team', { p_team_id: teamId }),
    removeMember: (teamId: string, memberUserId: string) =>
      callProcedure('remove_member', { p_team_id: teamId, p_member_user_id: memberUserId }),
    reassignMember: (fromTeamId: string, toTeamId: string, memberUserId: string) =>
      callProcedure('reassign_member', {
        p_from_team_id: fromTeamId,
        p_to_team_id: toTeamId,
        p_member_user_id: memberUserId,
      }),

    // The relay
    stageBundle: (teamId: string, localDate: string, ciphertext: string) =>
      callProcedure('stage_team_bundle', {
        p_team_id: teamId,
        p_local_date: localDate,
        p_ciphertext: ciphertext,
      }),
    fetchBundles: (teamId: string, since: string | null = null) =>
      withSession<RelayRow[]>(async (_client, token) => ({
        data: await callListProcedure('fetch_team_bundles', { p_team_id: teamId, p_since: since }, token),
        error: null,
      })),

    // Keys and managers
    rotateKey: (
      teamId: string,
      publicKey: string,
      managerKeys: { manager_id: string; wrapped_team_key: string }[] = [],
    ) =>
      callProcedure('rotate_team_key', {
        p_team_id: teamId,
        p_public_key: publicKey,
        p_manager_keys: managerKeys,
      }),
    inviteManager: (teamId: string, email: string) =>
      callProcedure<{ manager_id: string }>(
        'invite_manager',
        { p_team_id: teamId, p_email: email },
        'manager_id',
      ),
    sendManagerInviteEmail: (managerId: string) =>
      callFunction<{ sent?: boolean }>('manager-invite-email', { manager_id: managerId }, MAIL_LIMIT_MS),
    inviteMemberAsManager: (teamId: string, memberUserId: string) =>
      callProcedure('invite_member_as_manager', { p_team_id: teamId, p_member_user_id: memberUserId }),
    acceptManagerInvite: (managerId: string, devicePublicKey: string) =>
      callProcedure<{ manager_id: string }>(
        'accept_manager_invite',
        {
          p_manager_id: managerId,
          p_device_public_key: devicePublicKey,
        },
        'manager_id',
      ),
    confirmManager: (managerId: string, wrappedKey: string, devicePublicKey: string, teamPublicKey: string) =>
      callProcedure('confirm_manager', {
        p_manager_id: managerId,
        p_wrapped_team_key: wrappedKey,
        p_device_public_key: devicePublicKey,
        p_team_public_key: teamPublicKey,
      }),
    removeManager: (managerId: string) => callProcedure('remove_manager', { p_manager_id: managerId }),
    leaveAsManager: (teamId: string) => callProcedure('leave_as_manager', { p_team_id: teamId }),

    // Client reports
    upsertReport: (teamId: string, report: ReportDefinition) =>
      callProcedure<TeamReport>('upsert_team_report', { p_team_id: teamId, p_report: report }, 'id'),
    deleteReport: (reportId: string) => callProcedure('delete_team_report', { p_report_id: reportId }),
    sendReport: (body: object) =>
      callFunction<{ skipped?: string; recipients?: unknown; html?: unknown }>(
        'send-team-report',
        body,
        REPORT_LIMIT_MS,
      ),

    // The owner's key for the AI provider: it passes through here once, and is neither kept nor logged.
    setAiKey: (apiKey: string) =>
      callFunction<{ saved: boolean; results: AiKeyTestResult[] }>(
        'team-ai-key',
        { action: 'save', api_key: apiKey },
        AI_TEST_LIMIT_MS,
        'saved',
      ),
    testAiKey: () =>
      callFunction<{ results: AiKeyTestResult[] }>(
        'team-ai-key',
        { action: 'test' },
        AI_TEST_LIMIT_MS,
        'results',
      ),
    removeAiKey: () => callFunction<object>('team-ai-key', { action: 'clear' }, AI_CLEAR_LIMIT_MS),

    async setLogo(
      teamId: string,
      bytes: Uint8Array,
      contentType: string,
    ): Promise<Outcome<{ path: string }>> {
      const extension = LOGO_EXTENSIONS.get(contentType);
      if (!extension) return failed('bad_type');
      const path = `${teamId}/logo-${now()}.${extension}`;
      const uploaded = await withLogoBucket((bucket) =>
        bucket.upload(path, bytes, { contentType, upsert: false }),
      );
      if (!uploaded.success) return uploaded;
      const pointed = await pointAtLogo(teamId, path);
      if (!pointed.success) {
        await withLogoBucket((bucket) => bucket.remove([path]));
        return pointed;
      }
      await pruneLogos(teamId, path);
      return { success: true, path };
    },

    async clearLogo(teamId: string): Promise<Outcome> {
      const pointed = await pointAtLogo(teamId, null);
      if (!pointed.success) return pointed;
      await pruneLogos(teamId);
      return { success: true };
    },
  };
}
