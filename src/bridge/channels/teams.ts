import type { DayRange, Outcome } from '@workmosaic/shared';
import type { AiKeyTestResult, InviteResult, ReportDefinition, TeamReport } from '../teams/records.ts';
import type { MemberDone, RangePlace, SharePreview, TeamRange, TeamsState } from '../teams/views.ts';
import type { RunsForRange } from './timeline.ts';

export type * from '../teams/bundle.ts';
export type * from '../teams/records.ts';
export type * from '../teams/views.ts';

/** Without a team's id, the only team on this computer is meant. */
export interface TeamDays extends DayRange {
  teamId?: string | null;
}

export interface MemberDays extends TeamDays {
  memberUserId: string;
}

/** A big team's weeks are more than one message should carry: `desktopAPI` asks for them part by part. */
export interface TeamRangeRequest extends TeamDays {
  /** Leaves out the blocks of everybody else. */
  memberUserId?: string;
  /** Where the wanted part begins; null for the first. Absent, everything comes in one answer. */
  from?: RangePlace | null;
}

/** Names a saved report by its id, or gives the editor's fields. `force` asks for a new rendering. */
export interface ReportPreviewRequest {
  teamId: string;
  reportId?: string | null;
  definition?: Partial<ReportDefinition> | null;
  force?: boolean;
}

export interface ReportPreview {
  html: string;
  cached: boolean;
  madeAt: string;
}

/** `survivors` comes with the error "local_wipe_incomplete": the names of files that are still there. */
export type WipeReply = { success: true } | { success: false; error: string; survivors?: string[] };

/** Requests about teams, their members, reports and keys. */
export interface TeamsChannels {
  'teams:getState': () => Outcome<TeamsState>;
  'teams:createTeam': (name: string) => Outcome<{ team_id: string }>;
  'teams:joinOwnTeam': (teamId: string) => Outcome<{ team_id: string }>;
  'teams:inviteMembers': (
    teamId: string,
    emails: string[],
  ) => Outcome<{ results: (InviteResult & { emailed: boolean })[] }>;
  'teams:revokeMemberInvite': (inviteId: string) => Outcome;
  'teams:acceptMemberInvite': (inviteId: string) => Outcome<{ team_id: string }>;
  'teams:declineMemberInvite': (inviteId: string) => Outcome;
  /** An invitation is mailed once a day at most. */
  'teams:resendMemberInvite': (inviteId: string) => Outcome<{ sent: boolean }>;
  'teams:setDisplayName': (teamId: string, displayName: string) => Outcome;
  'teams:leaveTeam': (teamId: string) => Outcome;
  'teams:removeMember': (teamId: string, memberUserId: string) => Outcome;
  'teams:reassignMember': (fromTeamId: string, toTeamId: string, memberUserId: string) => Outcome;
  'teams:deleteTeam': (teamId: string) => WipeReply;
  'teams:cleanupLocal': () => WipeReply;
  'teams:cleanupTeam': (teamId: string) => WipeReply;
  /** Answered from this computer's files alone, at once and without a network. */
  'teams:isLocalOwner': () => { success: true; isOwner: boolean };
  /** Answers when the newest days have been fetched. */
  'teams:kickIngest': () => { success: true };

  'teams:rotateKey': (teamId: string) => Outcome;
  'teams:inviteManager': (teamId: string, email: string) => Outcome<{ emailed: boolean }>;
  'teams:makeManager': (teamId: string, memberUserId: string) => Outcome;
  'teams:acceptManagerInvite': (managerId: string) => Outcome;
  /** `devicePublicKey` is the key whose code the owner has compared. */
  'teams:confirmManager': (managerId: string, devicePublicKey: string) => Outcome;
  'teams:removeManager': (managerId: string) => Outcome;
  'teams:leaveAsManager': (teamId: string) => Outcome;

  'teams:setContext': (teamId: string, context: string) => Outcome;
  'teams:saveReport': (teamId: string, report: ReportDefinition) => Outcome<{ report: TeamReport }>;
  'teams:deleteReport': (reportId: string) => Outcome;
  'teams:previewReport': (request: ReportPreviewRequest) => Outcome<ReportPreview>;
  'teams:sendReportNow': (reportId: string) => Outcome<{ recipients: number }>;
  'teams:setLogo': (teamId: string, data: Uint8Array | ArrayBuffer, contentType: string) => Outcome;
  'teams:clearLogo': (teamId: string) => Outcome;
  'teams:setAiKey': (apiKey: string) => Outcome<{ saved: boolean; results: AiKeyTestResult[] }>;
  'teams:testAiKey': () => Outcome<{ results: AiKeyTestResult[] }>;
  'teams:removeAiKey': () => Outcome;
  /** 31 days at most. */
  'teams:getTeamRange': (days: TeamRangeRequest) => Outcome<TeamRange>;
  /** 9 days at most; whatever is wrong reads as empty. */
  'teams:runsForRange': (days: MemberDays) => RunsForRange;
  /** 31 days at most; whatever is wrong reads as empty. */
  'teams:memberDone': (days: MemberDays) => MemberDone;
  'teams:getPreview': (request?: {
    teamId?: string | null;
    localDate?: string | null;
    displayName?: string | null;
  }) => Outcome<SharePreview>;
}
