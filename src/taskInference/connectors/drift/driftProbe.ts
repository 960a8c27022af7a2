import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { messageOf, ONE_MINUTE_MS, orElse, parseJson, recordOf } from '@workmosaic/shared';
import type { InfJsonlLogger } from '../../../stats/index.ts';
import { readStoredFileSync } from '../../../utils/storedFile.ts';
import type { Clock } from '../../../utils/timers.ts';
import type { Connector, ConnectorContext } from '../connector.ts';
import { CONNECTORS } from '../registry.ts';
import { alertingAgents, type DriftResult } from './driftResult.ts';
import { probeConnector } from './probeConnector.ts';
import { type BinderDriftReport, reportKey, trimToBudget } from './report.ts';
import { type TitleMinerRecord, titleMinerRow } from './titleMinerRow.ts';

const RUN_SOON_MIN_GAP_MS = ONE_MINUTE_MS;
/** How long the probe works before it lets everything else have a turn. */
const SLICE_MS = 5;

export interface DriftProbeOptions {
  context: ConnectorContext;
  consentGranted(): boolean;
  logger: Pick<InfJsonlLogger, 'log'>;
  userDataDir: string;
  clock: Clock;
  appVersion: string;
  hostname: string;
  titleMinerStats(): readonly TitleMinerRecord[];
  senderResults(): readonly DriftResult[];
  /** Fails unless the backend took it. */
  post(report: BinderDriftReport): Promise<unknown>;
}

export interface DriftRun {
  ran: boolean;
  reason?: 'no_consent' | 'unchanged' | 'cleared';
  drifted?: string[];
  /** The report named a source to mail about. */
  alerted?: boolean;
  posted?: boolean;
}

/**
 * The daily self-test of the evidence readers. They read other vendors' private formats, and when one changes they
 * silently find nothing. The probe tells the backend of each such change once, without a word of the person's.
 */
export class DriftProbe {
  readonly #options: DriftProbeOptions;
  /** The last report. */
  readonly #markerPath: string;
  #lastRunAt = Number.NEGATIVE_INFINITY;
  #lastResults: DriftResult[] | null = null;
  #running: Promise<DriftRun> | null = null;
  #isEarlyRunPending = false;

  constructor(options: DriftProbeOptions) {
    this.#options = options;
    this.#markerPath = join(options.userDataDir, 'logs', 'binder-drift-state.json');
  }

  /** Joins a run that is under way: two would report the same change twice. */
  run(): Promise<DriftRun> {
    this.#running ??= this.#probeAndReport().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  /** However often it is asked, one run follows, a minute after the last at the earliest. */
  runSoon(): void {
    if (this.#isEarlyRunPending) return;
    this.#isEarlyRunPending = true;
    const { clock, logger } = this.#options;
    const sinceLastMs = Math.abs(clock.now() - this.#lastRunAt);
    clock.after(Math.max(0, RUN_SOON_MIN_GAP_MS - sinceLastMs), () => {
      this.#isEarlyRunPending = false;
      this.run().catch((error) => logger.log({ evt: 'drift_probe_error', error: messageOf(error) }));
    });
  }

  getLastResults(): DriftResult[] | null {
    return this.#lastResults;
  }

  probeConnector(connector: Connector): Promise<DriftResult> {
    const { context, clock } = this.#options;
    return probeConnector(connector, context, { nowMs: clock.now(), giveWay: inSlices() });
  }

  async probeAll(): Promise<DriftResult[]> {
    const { titleMinerStats, senderResults } = this.#options;
    const rows: DriftResult[] = [];
    for (const connector of CONNECTORS.values()) {
      const row = await this.probeConnector(connector);
      rows.push(row);
      if (row.status !== 'absent') await nextTurn();
    }
    return [...rows, ...orElse(() => titleMinerStats().map(titleMinerRow), []), ...orElse(senderResults, [])];
  }

  async #probeAndReport(): Promise<DriftRun> {
    const { consentGranted, logger, clock } = this.#options;
    if (!consentGranted()) return this.#skip();
    this.#lastRunAt = clock.now();
    const rows = await this.probeAll();
    if (!consentGranted()) return this.#skip();
    this.#lastResults = rows;
    const drifted = alertingAgents(rows);
    logger.log({ evt: 'drift_probe', results: rows.map(withoutShapes), drifted });

    // Fails while it can't be read: the same changes would be reported again.
    const stored = readStoredFileSync(this.#markerPath)?.toString() ?? '';
    const marker = recordOf(parseJson(stored));
    const keys = Object.fromEntries(rows.map((row) => [row.agent, reportKey(row)]));
    const changed = rows.filter(
      ({ agent, status }) =>
        status !== 'absent' && status !== 'idle' && keys[agent] !== recordOf(marker.keys)[agent],
    );
    if (changed.length === 0)
      return { ran: true, drifted, alerted: false, posted: false, reason: 'unchanged' };

    const posted = await this.#report(changed);
    if (posted) this.#saveMarker({ keys, agents: drifted, ts: clock.now() });
    const isCleared = Array.isArray(marker.agents) && marker.agents.length > 0 && drifted.length === 0;
    const alerted = posted && alertingAgents(changed).length > 0;
    return { ran: true, drifted, posted, alerted, ...(isCleared && { reason: 'cleared' }) };
  }

  #skip(): DriftRun {
    this.#options.logger.log({ evt: 'drift_probe_skipped', reason: 'no_consent' });
    return { ran: false, reason: 'no_consent' };
  }

  async #report(details: DriftResult[]): Promise<boolean> {
    const { post, logger, hostname, appVersion, context } = this.#options;
    const agents = alertingAgents(details);
    try {
      await post(
        trimToBudget({
          agents,
          host: hostname,
          app_version: appVersion,
          platform: context.platform,
          details,
        }),
      );
    } catch (error) {
      logger.log({ evt: 'drift_alert_error', error: messageOf(error), agents });
      return false;
    }
    logger.log({
      evt: 'drift_report_sent',
      agents,
      reports: details.map(({ agent, status }) => `${agent}:${status}`),
    });
    return true;
  }

  #saveMarker(marker: object): void {
    try {
      mkdirSync(dirname(this.#markerPath), { recursive: true });
      writeFileSync(this.#markerPath, JSON.stringify(marker), { mode: 0o600 });
    } catch (error) {
      this.#options.logger.log({ evt: 'drift_state_save_error', error: messageOf(error) });
    }
  }
}

/** By the machine's own time, whichever clock the program runs on. */
function inSlices(): () => Promise<void> {
  let sliceStart = performance.now();
  return async () => {
    if (performance.now() - sliceStart < SLICE_MS) return;
    await nextTurn();
    sliceStart = performance.now();
  };
}

function withoutShapes(row: DriftResult) {
  const { agent, status, files, prompts, candidates, rejected_candidates, reason, versions } = row;
  return { agent, status, files, prompts, candidates, rejected_candidates, reason, versions };
}
