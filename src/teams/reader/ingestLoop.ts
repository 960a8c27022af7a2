import { ONE_MINUTE_MS } from '@workmosaic/shared';
import type { Stop } from '../../platform/platform.ts';
import type { Clock } from '../../utils/timers.ts';
import { findTeamKey, type KeyStores } from '../keys/keyStore.ts';
import { ensureManagedKey } from '../keys/managedKey.ts';
import { consoleLog, type LoopLog } from '../loopLog.ts';
import { type Reader, readersOf } from '../myTeams.ts';
import { createClientReports, type ReportClient } from '../reports/clientReports.ts';
import { nextDueMs } from '../reports/reportSchedule.ts';
import { SinglePass } from '../singlePass.ts';
import type { TeamPlaces } from '../store/localWipe.ts';
import { SIGNED_OUT, type TeamClient } from '../teamClient.ts';
import { ingestBundles } from './ingestBundles.ts';
import { createTeamStores } from './teamStores.ts';

export const INGEST_INTERVAL_MS = 15 * ONE_MINUTE_MS;
/** How often due reports are looked for. A timer for the very instant would miss it while the computer sleeps. */
export const DUE_CHECK_MS = ONE_MINUTE_MS;

/** By then the members have shared their days anew for a new key, if their computers are on. */
const RESHARED_AFTER_MS = 2 * INGEST_INTERVAL_MS;

export interface IngestNeeds extends TeamPlaces, KeyStores {
  teamClient: ReportClient & Pick<TeamClient, 'fetchBundles'>;
  /** The account whose session the client uses. */
  userId: string | null;
  getOrganizationName(): string;
  clock: Clock;
  log?: LoopLog;
}

/** On a reader's computer: opens what the members have staged into the team's store, then sends the due reports. */
export function createIngestLoop(needs: IngestNeeds) {
  const { teamClient, clock, log = consoleLog('teamIngest') } = needs;
  const stores = createTeamStores(needs, log);
  let stopped = false;
  let stops: Stop[] = [];
  let nextDue: number | null = null;
  const warned = new Set<string>();
  /** By team, the key that it was last seen with, and when that key was new. */
  const keys = new Map<string, { publicKey: string; sinceMs: number }>();
  const isOver = () => stopped;

  const reports = createClientReports({
    ...needs,
    storeFor: stores.storeFor,
    hasKey: async (reader) => (await privateKeyOf(reader)) !== null,
    now: clock.now,
    isOver,
    log,
  });

  // Never two passes at once: one could write an older watermark over the other's.
  const passes = new SinglePass<void>(
    () =>
      runPass()
        .catch(() => log('tick_failed'))
        .then(() => stores.packLooseDays(clock.now(), isOver))
        .then(stores.checkpoint),
    () => undefined,
  );

  async function runPass(): Promise<void> {
    if (stopped) return;
    stores.wipeLegacy();
    const answer = await teamClient.getMyTeams();
    if (stopped) return;
    if (!answer.success) return answer.error === SIGNED_OUT ? undefined : log('teams_fetch_failed');
    stores.removeUnusedFiles(answer.data);

    const readers = readersOf(answer.data);
    // Only these teams get reports: from a store that is behind, a client would read of a team that did nothing.
    const upToDate: Reader[] = [];
    for (const reader of readers) {
      if (await ingestTeam(reader).catch(() => log('team_tick_failed'))) upToDate.push(reader);
      if (stopped) return;
    }
    // Computed before reports are sent, which takes long: one that falls due meanwhile is then found by `checkDue`.
    nextDue = nextDueMs(
      readers.flatMap(({ team }) => team.reports),
      clock.now(),
    );
    await reports.runReports(upToDate);
  }

  function warnOnce(code: string, teamId: string): false {
    if (!warned.has(`${code}|${teamId}`)) log(code);
    warned.add(`${code}|${teamId}`);
    return false;
  }

  function hasNewKey({ team_id, public_key: publicKey }: Reader['team']): boolean {
    const known = keys.get(team_id);
    const key =
      known?.publicKey === publicKey ? known : { publicKey, sinceMs: known ? clock.now() : -Infinity };
    keys.set(team_id, key);
    return Math.abs(clock.now() - key.sinceMs) < RESHARED_AFTER_MS;
  }

  /** Answers whether the store holds all that the members have shared. */
  async function ingestTeam(reader: Reader): Promise<boolean> {
    const { team } = reader;
    const store = stores.storeFor(team.team_id);
    await store.opened();
    if (stopped) return false;
    if (needs.userId) store.addReader(needs.userId, { isOnlyOne: reader.role === 'owner' });
    // Written before the key is looked for, so that members are listed even when it is lost.
    store.replaceRoster(team.members, clock.now());
    store.replaceContext(team.context);
    store.replaceInvites(team.invites);
    store.replaceInfo({ teamId: team.team_id, name: team.name });
    if (!store.health().ok) return warnOnce('store_unavailable', team.team_id);

    const isKeyNew = hasNewKey(team);
    const privateKey = await privateKeyOf(reader);
    if (stopped) return false;
    if (!privateKey) return warnOnce('no_team_key', team.team_id);
    warned.delete(`no_team_key|${team.team_id}`);
    const hasAll = await ingestBundles({ client: teamClient, team, privateKey, store, isOver, log });
    return hasAll && !isKeyNew;
  }

  /** Null for an outdated key too: with it every bundle would fail to open and be skipped for good. */
  async function privateKeyOf({ role, team }: Reader): Promise<Uint8Array | null> {
    if (role === 'owner') return (await findTeamKey(needs, team.team_id, team.public_key)).privateKey;
    const copy = await ensureManagedKey({ ...needs, managed: team }).catch(() => null);
    if (copy?.state === 'stored') log('managed_key_stored');
    return copy?.privateKey ?? null;
  }

  function checkDue(): void {
    if (nextDue === null || clock.now() < nextDue) return;
    nextDue = null;
    void passes.kick();
  }

  const tick = () => passes.tick();

  return {
    tick,
    kick: () => passes.kick(),
    checkDue,
    sendReportNow: reports.sendReportNow,
    previewReport: reports.previewReport,

    start(): void {
      if (stops.length > 0) return;
      stopped = false;
      void tick();
      stops = [clock.every(INGEST_INTERVAL_MS, tick), clock.every(DUE_CHECK_MS, checkDue)];
    },

    /** Every store is closed when this returns. A running pass ends after its current await. */
    stop(): void {
      stopped = true;
      nextDue = null;
      for (const stop of stops.splice(0)) stop();
      passes.dropQueued();
      reports.forgetPreviews();
      stores.closeAll();
    },
  };
}
