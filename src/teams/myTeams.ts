import { isRecord, recordsOf, textOr } from '@workmosaic/shared';
import type {
  ManagedTeamRecord,
  ManagerInvite,
  MemberInvite,
  MembershipRecord,
  OwnedTeamRecord,
} from '../bridge/channels/teams.ts';

/** The backend's answer about the account's teams, with every list a list. */
export interface MyTeams {
  owned: OwnedTeamRecord[];
  managed: ManagedTeamRecord[];
  /** In the order of joining. */
  memberships: MembershipRecord[];
  managerInvites: ManagerInvite[];
  memberInvites: MemberInvite[];
  /** False for an older backend, which never lists managed teams: their absence doesn't mean that they are gone. */
  knowsManagers: boolean;
}

/** An older backend sends one team where there is now a list. */
const teamsOf = (list: unknown, single: unknown) =>
  recordsOf(Array.isArray(list) ? list : [single]).filter(({ team_id }) => team_id);

const membershipsOf = (answer: Record<string, unknown>) => teamsOf(answer.memberships, answer.membership);

/** Every answer has one of them, whatever the backend's version; null or empty where the account has no such team. */
const TEAM_FIELDS = ['owned_teams', 'owned', 'managed_teams', 'managed', 'memberships', 'membership'];

/** Null for an answer without the right form: read as "no teams", it would have keys and stores deleted. */
export function readMyTeams(answer: unknown): MyTeams | null {
  if (!isRecord(answer) || !TEAM_FIELDS.some((field) => field in answer)) return null;
  const withId = (list: unknown) => recordsOf(list).filter(({ id }) => id);
  const readTeam = (team: Record<string, unknown>) => ({
    ...team,
    name: textOr(team.name, ''),
    context: textOr(team.context, null),
    members: recordsOf(team.members),
    invites: recordsOf(team.invites),
    reports: withId(team.reports),
  });
  return {
    owned: teamsOf(answer.owned_teams, answer.owned).map((team) => ({
      ...readTeam(team),
      managers: recordsOf(team.managers),
    })),
    managed: teamsOf(answer.managed_teams, answer.managed).map((team) => ({
      ...readTeam(team),
      organization_name: textOr(team.organization_name, ''),
    })),
    memberships: membershipsOf(answer),
    managerInvites: withId(answer.manager_invites),
    memberInvites: withId(answer.member_invites),
    knowsManagers: 'managed' in answer,
  } as unknown as MyTeams;
}

/** A team whose members' days the account may read. */
export type Reader = { role: 'owner'; team: OwnedTeamRecord } | { role: 'manager'; team: ManagedTeamRecord };

export const readersOf = ({ owned, managed }: MyTeams): Reader[] => [
  ...owned.map((team) => ({ role: 'owner' as const, team })),
  ...managed.filter(({ status }) => status === 'active').map((team) => ({ role: 'manager' as const, team })),
];
