export type TeamKeyHealth = 'ok' | 'stale' | 'missing' | 'keychain_unavailable';

interface TeamRow {
  team_id: string;
  name: string;
  logo_url?: string | null;
}

/** The owner's own key for the AI provider. */
interface TeamAiKey {
  key_hint: string;
  failing: boolean;
  last_error_code?: string | null;
  last_ok_at?: string | null;
}

/** The account's teams, by the role it has in each. */
export interface TeamsState {
  success: boolean;
  error?: string;
  owned?: (TeamRow & { keyHealth?: TeamKeyHealth; ai?: TeamAiKey | null })[];
  managed?: (TeamRow & { status: string; keyHealth?: TeamKeyHealth })[];
  memberships?: TeamRow[];
}

/** Requests about teams, their members, reports and keys. */
export interface TeamsChannels {
  'teams:getState': () => TeamsState;
  'teams:createTeam': (name: string) => unknown;
  'teams:joinOwnTeam': (teamId: string) => unknown;
  'teams:inviteMembers': (teamId: string, emails: string[]) => unknown;
  'teams:revokeMemberInvite': (inviteId: string) => unknown;
  'teams:acceptMemberInvite': (inviteId: string) => unknown;
  'teams:declineMemberInvite': (inviteId: string) => unknown;
  'teams:resendMemberInvite': (inviteId: string) => unknown;
  'teams:setDisplayName': (teamId: string, displayName: string) => unknown;
  'teams:leaveTeam': (teamId: string) => unknown;
  'teams:removeMember': (teamId: string, memberUserId: string) => unknown;
  'teams:reassignMember': (fromTeamId: string, toTeamId: string, memberUserId: string) => unknown;
  'teams:deleteTeam': (teamId: string) => unknown;
  'teams:rotateKey': (teamId: string) => unknown;
  'teams:getPreview': (opts?: unknown) => unknown;
  'teams:isLocalOwner': () => { success: boolean; isOwner: boolean };
  'teams:getTeamRange': (args: unknown) => unknown;
  'teams:runsForRange': (args: unknown) => unknown;
  'teams:memberDone': (args: unknown) => unknown;
  'teams:kickIngest': () => unknown;
  'teams:cleanupLocal': () => unknown;
  'teams:cleanupTeam': (teamId: string) => unknown;
  'teams:inviteManager': (teamId: string, email: string) => unknown;
  'teams:acceptManagerInvite': (managerId: string) => unknown;
  'teams:confirmManager': (managerId: string, devicePublicKey: string) => unknown;
  'teams:removeManager': (managerId: string) => unknown;
  'teams:makeManager': (teamId: string, memberUserId: string) => unknown;
  'teams:leaveAsManager': (teamId: string) => unknown;
  'teams:setContext': (teamId: string, context: string) => unknown;
  'teams:saveReport': (teamId: string, report: unknown) => unknown;
  'teams:deleteReport': (reportId: string) => unknown;
  'teams:previewReport': (opts: unknown) => unknown;
  'teams:sendReportNow': (reportId: string) => unknown;
  'teams:setLogo': (teamId: string, data: Uint8Array, contentType: string) => unknown;
  'teams:clearLogo': (teamId: string) => unknown;
  'teams:setAiKey': (apiKey: string) => unknown;
  'teams:testAiKey': () => unknown;
  'teams:removeAiKey': () => unknown;
}
