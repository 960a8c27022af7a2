import { ONE_MINUTE_MS } from '@workmosaic/shared';
import type { Stop } from '../../platform/platform.ts';
import type { Clock } from '../../utils/timers.ts';
import { findTeamKey, type KeyStores } from '../keys/keyStore.ts';
import { ensureManagedKey } from '../keys/managedKey.ts';
import { consoleLog, type LoopLog } from '../loopLog.ts';
import { type Reader, readersOf } from '../myTeams.ts';
import {
  type ClientReports,
  createClientReports,
  type PreviewRequest,
  type ReportClient,
} from '../reports/clientReports.ts';
import { nextDueMs } from '../reports/reportSchedule.ts';
import { SinglePass } from '../singlePass.ts';
import type { TeamPlaces } from '../store/localWipe.ts';
import { SIGNED_OUT, type TeamClient } from '../teamClient.ts';
import { ingestBundles } from './ingestBundles.ts';
import { createTeamStores, type TeamStores } from './teamStores.ts';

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
export class IngestLoop {
  readonly #needs: IngestNeeds;
  readonly #clock: Clock;
  readonly #log: LoopLog;
  readonly #stores: TeamStores;
  readonly #reports: ClientReports;
  #stopped = false;
  #stops: Stop[] = [];
  #nextDue: number | null = null;
  readonly #warned = new Set<string>();
  /** By team, the key that it was last seen with, and when that key was new. */
  readonly #keys = new Map<string, { publicKey: string; sinceMs: number }>();
  readonly #isOver = () => this.#stopped;

  // Never two passes at once: one could write an older watermark over the other's.
  readonly #passes = new SinglePass<void>(
    () =>
      this.#runPass()
        .catch(() => this.#log('tick_failed'))
        .then(() => this.#stores.packLooseDays(this.#clock.now(), this.#isOver))
        .then(() => this.#stores.checkpoint()),
    () => undefined,
  );

  constructor(needs: IngestNeeds) {
    const { clock, log = consoleLog('teamIngest') } = needs;
    this.#needs = needs;
    this.#clock = clock;
    this.#log = log;
    this.#stores = createTeamStores(needs, log);
    this.#reports = createClientReports({
      ...needs,
      storeFor: this.#stores.storeFor,
      hasKey: async (reader) => (await this.#privateKeyOf(reader)) !== null,
      now: clock.now,
      isOver: this.#isOver,
      log,
    });
  }

  start(): void {
    if (this.#stops.length > 0) return;
    this.#stopped = false;
    const tick = () => this.tick();
    void tick();
    this.#stops = [
      this.#clock.every(INGEST_INTERVAL_MS, tick),
      this.#clock.every(DUE_CHECK_MS, () => this.checkDue()),
    ];
  }

  /** Every store is closed when this returns. A running pass ends after its current await. */
  stop(): void {
    this.#stopped = true;
    this.#nextDue = null;
    for (const stop of this.#stops.splice(0)) stop();
    this.#passes.dropQueued();
    this.#reports.forgetPreviews();
    this.#stores.closeAll();
  }

  tick(): Promise<void> {
    return this.#passes.tick();
  }

  kick(): Promise<void> {
    return this.#passes.kick();
  }

  checkDue(): void {
    if (this.#nextDue === null || this.#clock.now() < this.#nextDue) return;
    this.#nextDue = null;
    void this.#passes.kick();
  }

  sendReportNow(reportId: string) {
    return this.#reports.sendReportNow(reportId);
  }

  previewReport(request: PreviewRequest) {
    return this.#reports.previewReport(request);
  }

  async #runPass(): Promise<void> {
    if (this.#stopped) return;
    this.#stores.wipeLegacy();
    const answer = await this.#needs.teamClient.getMyTeams();
    if (this.#stopped) return;
    if (!answer.success) return answer.error === SIGNED_OUT ? undefined : this.#log('teams_fetch_failed');
    this.#stores.removeUnusedFiles(answer.data);

    const readers = readersOf(answer.data);
    // Only these teams get reports: from a store that is behind, a client would read of a team that did nothing.
    const upToDate: Reader[] = [];
    for (const reader of readers) {
      if (await this.#ingestTeam(reader).catch(() => this.#log('team_tick_failed'))) upToDate.push(reader);
      if (this.#stopped) return;
    }
    // Computed before reports are sent, which takes long: one that falls due meanwhile is then found by `checkDue`.
    this.#nextDue = nextDueMs(
      readers.flatMap(({ team }) => team.reports),
      this.#clock.now(),
    );
    await this.#reports.runReports(upToDate);
  }

  #warnOnce(code: string, teamId: string): false {
    if (!this.#warned.has(`${code}|${teamId}`)) this.#log(code);
    this.#warned.add(`${code}|${teamId}`);
    return false;
  }

  #hasNewKey({ team_id, public_key: publicKey }: Reader['team']): boolean {
    const known = this.#keys.get(team_id);
    const key =
      known?.publicKey === publicKey ? known : { publicKey, sinceMs: known ? this.#clock.now() : -Infinity };
    this.#keys.set(team_id, key);
    return Math.abs(this.#clock.now() - key.sinceMs) < RESHARED_AFTER_MS;
  }

  /** Answers whether the store holds all that the members have shared. */
  async #ingestTeam(reader: Reader): Promise<boolean> {
    const { team } = reader;
    const store = this.#stores.storeFor(team.team_id);
    await store.opened();
    if (this.#stopped) return false;
    if (this.#needs.userId) store.addReader(this.#needs.userId, { isOnlyOne: reader.role === 'owner' });
    // Written before the key is looked for, so that members are listed even when it is lost.
    store.replaceRoster(team.members, this.#clock.now());
    store.replaceContext(team.context);
    store.replaceInvites(team.invites);
    store.replaceInfo({ teamId: team.team_id, name: team.name });
    if (!store.health().ok) return this.#warnOnce('store_unavailable', team.team_id);

    const isKeyNew = this.#hasNewKey(team);
    const privateKey = await this.#privateKeyOf(reader);
    if (this.#stopped) return false;
    if (!privateKey) return this.#warnOnce('no_team_key', team.team_id);
    this.#warned.delete(`no_team_key|${team.team_id}`);
    const [client, isOver, log] = [this.#needs.teamClient, this.#isOver, this.#log];
    const hasAll = await ingestBundles({ client, team, privateKey, store, isOver, log });
    return hasAll && !isKeyNew;
  }

  /** Null for an outdated key too: with it every bundle would fail to open and be skipped for good. */
  async #privateKeyOf({ role, team }: Reader): Promise<Uint8Array | null> {
    if (role === 'owner') return (await findTeamKey(this.#needs, team.team_id, team.public_key)).privateKey;
    const copy = await ensureManagedKey({ ...this.#needs, managed: team }).catch(() => null);
    if (copy?.state === 'stored') this.#log('managed_key_stored');
    return copy?.privateKey ?? null;
  }
}
