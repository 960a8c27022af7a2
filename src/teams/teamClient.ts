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
import { callEdgeFunction, type TokenHolder } from '../utils/callEdgeFunction.ts';
import { type MyTeams, readMyTeams } from './myTeams.ts';

export const SIGNED_OUT = 'no_valid_token';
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
/** The function waits for a language model and for the mail service. */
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

interface Needs {
  authManager: TokenHolder | null;
  /** Calls go out under this person's session or not at all, whoever signs in while one waits. */
  userId?: string;
  getClient?: () => SupabaseClient | null;
  callEdge?: typeof callEdgeFunction;
  now?: () => number;
}

export const teamLogoUrl = (path: string | null | undefined): string | null =>
  path ? `${appConfig.supabaseUrl}/storage/v1/object/public/${LOGO_BUCKET}/${path}` : null;

/**
 * An answer without what was asked for came from somewhere in between, such as a network that wants a sign-in first:
 * nothing has happened.
 */
function isAnswer<Data>(data: Data, field?: keyof Data): boolean {
  return !field || (typeof data === 'object' && (data?.[field] ?? null) !== null);
}

/** Everything that teams ask of the backend. It keeps no state, tries nothing again and never throws. */
export function createTeamClient({
  authManager,
  userId,
  getClient = getSupabaseClient,
  callEdge = callEdgeFunction,
  now = Date.now,
}: Needs) {
  async function signedIn<Data>(
    ask: (client: SupabaseClient, token: string) => PromiseLike<{ data: unknown; error: Error | null }>,
  ): Promise<Answer<Data>> {
    try {
      const session = (await authManager?.ensureValidToken()) ? authManager?.getSession() : null;
      if (!session?.access_token || (userId && session.user?.id !== userId)) return failed(SIGNED_OUT);
      const client = getClient();
      if (!client) return failed('no_supabase_client');
      const { data, error } = await ask(client, session.access_token);
      return error ? failed(error.message) : { success: true, data: data as Data };
    } catch (error) {
      return failed(error);
    }
  }

  /** With the token that was just checked: the data client would ask for one later, and get whoever's it is then. */
  async function call<Data>(
    procedure: string,
    parameters: object = {},
    answeredBy?: keyof Data,
  ): Promise<Answer<Data>> {
    const answer = await signedIn<Data>((client, token) =>
      client.rpc(procedure, parameters).setHeader('Authorization', `Bearer ${token}`),
    );
    return answer.success && !isAnswer(answer.data, answeredBy) ? failed('bad_answer') : answer;
  }

  const edge = <Data>(
    name: string,
    body: object,
    timeoutMs: number,
    answeredBy?: keyof Data,
  ): Promise<Answer<Data>> =>
    callEdge<Data | null>(authManager, name, { body, timeoutMs, expectedUserId: userId }).then((answer) => {
      const data = answer ?? ({} as Data);
      return isAnswer(data, answeredBy) ? { success: true, data } : failed('bad_answer');
    }, failed);

  const logos = <Data>(
    ask: (bucket: ReturnType<SupabaseClient['storage']['from']>) => PromiseLike<{
      data: unknown;
      error: Error | null;
    }>,
  ) => signedIn<Data>((client) => ask(client.storage.from(LOGO_BUCKET)));

  const pointAtLogo = (teamId: string, path: string | null) =>
    call('set_team_logo', { p_team_id: teamId, p_path: path });

  /** What stays behind goes with the next change of the logo. */
  async function pruneLogos(teamId: string, keep?: string): Promise<void> {
    const listed = await logos<{ name: string }[] | null>((bucket) => bucket.list(teamId));
    const paths = ((listed.success && listed.data) || []).map(({ name }) => `${teamId}/${name}`);
    const old = paths.filter((path) => path !== keep);
    if (old.length > 0) await logos((bucket) => bucket.remove(old));
  }

  return {
    async getMyTeams(): Promise<Answer<MyTeams>> {
      const answer = await call('get_my_teams');
      if (!answer.success) return answer;
      const data = readMyTeams(answer.data);
      return data ? { success: true, data } : failed('bad_answer');
    },
    createTeam: (name: string, publicKey: string) =>
      call<{ team_id: string }>('create_team', { p_name: name, p_public_key: publicKey }, 'team_id'),
    deleteTeam: (teamId: string) => call('delete_team', { p_team_id: teamId }),
    setContext: (teamId: string, context: string) =>
      call('set_team_context', { p_team_id: teamId, p_context: context }),

    // Members
    inviteMembers: (teamId: string, emails: string[]) =>
      call<InviteResult[]>('invite_members', { p_team_id: teamId, p_emails: emails }, 'length'),
    sendMemberInviteEmails: (inviteIds: string[]) =>
      edge<{ results?: { invite_id: string; status: string; error?: string }[] }>(
        'member-invite-email',
        { invite_ids: inviteIds },
        MAIL_LIMIT_MS + MAIL_LIMIT_EACH_MS * inviteIds.length,
      ),
    revokeMemberInvite: (inviteId: string) => call('revoke_member_invite', { p_invite_id: inviteId }),
    declineMemberInvite: (inviteId: string) => call('decline_member_invite', { p_invite_id: inviteId }),
    acceptMemberInvite: (inviteId: string, displayName: string) =>
      call<{ team_id: string }>(
        'accept_member_invite',
        {
          p_invite_id: inviteId,
          p_display_name: displayName,
        },
        'team_id',
      ),
    joinOwnTeam: (teamId: string, displayName: string) =>
      call<{ team_id: string }>(
        'join_own_team',
        { p_team_id: teamId, p_display_name: displayName },
        'team_id',
      ),
    setDisplayName: (teamId: string, displayName: string) =>
      call('set_member_display_name', { p_team_id: teamId, p_display_name: displayName }),
    reportSetup: (teamId: string, setup: SetupReport) =>
      call('report_member_setup', { p_team_id: teamId, p_setup: setup }),
    leaveTeam: (teamId: string) => call('leave_team', { p_team_id: teamId }),
    removeMember: (teamId: string, memberUserId: string) =>
      call('remove_member', { p_team_id: teamId, p_member_user_id: memberUserId }),
    reassignMember: (fromTeamId: string, toTeamId: string, memberUserId: string) =>
      call('reassign_member', {
        p_from_team_id: fromTeamId,
        p_to_team_id: toTeamId,
        p_member_user_id: memberUserId,
      }),

    // The relay
    stageBundle: (teamId: string, localDate: string, ciphertext: string) =>
      call('stage_team_bundle', { p_team_id: teamId, p_local_date: localDate, p_ciphertext: ciphertext }),
    fetchBundles: (teamId: string, since: string | null = null) =>
      signedIn<RelayRow[]>(async (_client, token) => ({
        data: await callListProcedure('fetch_team_bundles', { p_team_id: teamId, p_since: since }, token),
        error: null,
      })),

    // Keys and managers
    rotateKey: (
      teamId: string,
      publicKey: string,
      managerKeys: { manager_id: string; wrapped_team_key: string }[] = [],
    ) => call('rotate_team_key', { p_team_id: teamId, p_public_key: publicKey, p_manager_keys: managerKeys }),
    inviteManager: (teamId: string, email: string) =>
      call<{ manager_id: string }>('invite_manager', { p_team_id: teamId, p_email: email }, 'manager_id'),
    sendManagerInviteEmail: (managerId: string) =>
      edge<{ sent?: boolean }>('manager-invite-email', { manager_id: managerId }, MAIL_LIMIT_MS),
    inviteMemberAsManager: (teamId: string, memberUserId: string) =>
      call('invite_member_as_manager', { p_team_id: teamId, p_member_user_id: memberUserId }),
    acceptManagerInvite: (managerId: string, devicePublicKey: string) =>
      call<{ manager_id: string }>(
        'accept_manager_invite',
        {
          p_manager_id: managerId,
          p_device_public_key: devicePublicKey,
        },
        'manager_id',
      ),
    confirmManager: (managerId: string, wrappedKey: string, devicePublicKey: string, teamPublicKey: string) =>
      call('confirm_manager', {
        p_manager_id: managerId,
        p_wrapped_team_key: wrappedKey,
        p_device_public_key: devicePublicKey,
        p_team_public_key: teamPublicKey,
      }),
    removeManager: (managerId: string) => call('remove_manager', { p_manager_id: managerId }),
    leaveAsManager: (teamId: string) => call('leave_as_manager', { p_team_id: teamId }),

    // Client reports
    upsertReport: (teamId: string, report: ReportDefinition) =>
      call<TeamReport>('upsert_team_report', { p_team_id: teamId, p_report: report }, 'id'),
    deleteReport: (reportId: string) => call('delete_team_report', { p_report_id: reportId }),
    sendReport: (body: object) =>
      edge<{ skipped?: string; recipients?: unknown; html?: unknown }>(
        'send-team-report',
        body,
        REPORT_LIMIT_MS,
      ),

    // The owner's key for the AI provider: it passes through here once, and is neither kept nor logged.
    setAiKey: (apiKey: string) =>
      edge<{ saved: boolean; results: AiKeyTestResult[] }>(
        'team-ai-key',
        { action: 'save', api_key: apiKey },
        AI_TEST_LIMIT_MS,
        'saved',
      ),
    testAiKey: () =>
      edge<{ results: AiKeyTestResult[] }>('team-ai-key', { action: 'test' }, AI_TEST_LIMIT_MS, 'results'),
    removeAiKey: () => edge<object>('team-ai-key', { action: 'clear' }, AI_CLEAR_LIMIT_MS),

    async setLogo(
      teamId: string,
      bytes: Uint8Array,
      contentType: string,
    ): Promise<Outcome<{ path: string }>> {
      const extension = LOGO_EXTENSIONS.get(contentType);
      if (!extension) return failed('bad_type');
      const path = `${teamId}/logo-${now()}.${extension}`;
      const uploaded = await logos((bucket) => bucket.upload(path, bytes, { contentType, upsert: false }));
      if (!uploaded.success) return uploaded;
      const pointed = await pointAtLogo(teamId, path);
      if (!pointed.success) {
        await logos((bucket) => bucket.remove([path]));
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
