import { join } from 'node:path';
import type { AccountUser } from '../bridge/channels/auth.ts';
import type { PowerMonitor, StringEncryption } from '../platform/platform.ts';
import { resolveTimezone } from '../utils/dayInTz.ts';
import type { Clock } from '../utils/timers.ts';
import { createKeyStores } from './keys/keyStore.ts';
import { acceptManagerInvite, ownTeamInvites } from './keys/managerInvite.ts';
import { codeOf } from './loopLog.ts';
import { createAiNotice } from './member/aiNotice.ts';
import { BundlePusher } from './member/bundlePusher.ts';
import { buildSetupReport, type SetupSignals } from './member/memberSetup.ts';
import type { DaySources } from './member/ownDays.ts';
import { createTeamNotice } from './member/teamNotice.ts';
import { IngestLoop } from './reader/ingestLoop.ts';
import type { PreviewRequest } from './reports/clientReports.ts';
import type { TeamPlaces } from './store/localWipe.ts';
import { createTeamClient, type TeamSession } from './teamClient.ts';

export interface TeamAccount extends TeamSession {
  getCurrentUser(): AccountUser | null;
}

export interface TeamLoopsNeeds extends DaySources, TeamPlaces {
  authManager: TeamAccount;
  getSettings(): { timezone?: unknown; organization_name: string };
  getSetupSignals(): Omit<SetupSignals, 'nowMs'>;
  secrets: StringEncryption;
  power: PowerMonitor;
  clock: Clock;
  /** Answers whether the notice could be shown. */
  showNotice(body: string, onClick: () => void): boolean;
  foregroundApp(reason: string): unknown;
  openSettingsTab(tab: string, reason: string): void;
}

export type TeamLoops = ReturnType<typeof startTeamLoops>;

/**
 * Starts two loops for the signed-in account: one stages its own days, one reads the teams that it owns or manages.
 * Another account needs new loops.
 */
export function startTeamLoops(needs: TeamLoopsNeeds) {
  const { authManager, userDataDir, clock, showNotice } = needs;
  const userId = authManager.getCurrentUser()?.id ?? null;
  const clientOf = (id?: string) => createTeamClient({ authManager, userId: id });
  const keyStores = createKeyStores(userDataDir, needs.secrets);

  const notifyFor = (reason: string) => (text: string) => showNotice(text, () => needs.foregroundApp(reason));
  const aiNotice = createAiNotice({
    file: join(userDataDir, 'team-ai-seen.json'),
    notify: notifyFor('team_ai_notice'),
  });
  const teamNotice = createTeamNotice({
    file: join(userDataDir, 'team-seen.json'),
    notify: notifyFor('team_reassigned'),
  });

  /** Gives no access yet: the owner still has to confirm this computer's code. */
  async function acceptAsManager(id: string, managerId: string): Promise<void> {
    const accepted = await acceptManagerInvite({ ...keyStores, client: clientOf(id), managerId });
    if (!accepted.success) console.warn('[teams] auto-accept failed:', codeOf(accepted.error) ?? '');
  }

  const pusher = new BundlePusher({
    ...needs,
    clientOf,
    getUser: () => authManager.getCurrentUser(),
    getTimezone: () => resolveTimezone(needs.getSettings()),
    getSetup: () => buildSetupReport({ ...needs.getSetupSignals(), nowMs: clock.now() }),
    onInvited: ({ team_name }) =>
      showNotice(`${team_name || 'A team'} invited you to join. Open Settings > Team to accept.`, () =>
        needs.openSettingsTab('team', 'team_invite'),
      ),
    onTeams: teamNotice,
    onMembership(id, first, teams) {
      aiNotice(id, first);
      for (const invite of ownTeamInvites(teams)) acceptAsManager(id, invite.id).catch(() => undefined);
    },
  });

  const ingest = new IngestLoop({
    ...needs,
    ...keyStores,
    userId,
    teamClient: clientOf(userId ?? undefined),
    getOrganizationName: () => needs.getSettings().organization_name,
  });

  pusher.start(needs.power);
  ingest.start();

  return {
    /** The account that the loops were started for. */
    userId,
    stop(): void {
      pusher.stop();
      ingest.stop();
    },
    kickPusher: () => pusher.kick(),
    kickIngest: () => ingest.kick(),
    flush: () => pusher.flush(),
    reportQuit: () => pusher.reportQuit(),
    isMember: () => pusher.isMember(),
    sendReportNow: (reportId: string) => ingest.sendReportNow(reportId),
    previewReport: (request: PreviewRequest) => ingest.previewReport(request),
  };
}
