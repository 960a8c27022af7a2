import type { DriftResult } from '../connectors/index.ts';
import { startQuietly } from '../engine/engine.ts';
import { type AppVersionFn, fillInVersion } from './appVersion.ts';
import type { EventLog } from './extractResult.ts';

/** Reads in a row without any sender that count as drift: about an hour of use. */
export const SENDER_MISS_STREAK = 30;
export const WEB_SENDER_MIN_ROWS = 50;
/** The sites on which extensions name the author of each turn. */
export const WEB_SENDER_HOSTS: ReadonlySet<string> = new Set([
  'chatgpt.com',
  'claude.ai',
  'gemini.google.com',
]);

export interface DriftAlarm {
  logger: EventLog;
  onDrift(): void;
  appVersionFn: AppVersionFn;
}

interface SenderAppCounter {
  version: string | null;
  reads: number;
  withSenders: number;
  streak: number;
}

interface SenderHostCounter {
  day: string;
  rows: number;
  authored: number;
}

/**
 * Notices when an update of a chat application hides who wrote what: nothing would be credited to the person any
 * more, and nobody would know. It keeps counts, never content.
 */
export class SenderDrift {
  readonly #alarm: DriftAlarm;
  readonly #apps = new Map<string, SenderAppCounter>();
  readonly #hosts = new Map<string, SenderHostCounter>();

  constructor(alarm: DriftAlarm) {
    this.#alarm = alarm;
  }

  /** One read of a chat application, with the number of its lines that name a sender. */
  noteRead(key: string, pid: number, senders: number): void {
    let counter = this.#apps.get(key);
    if (!counter) {
      counter = { version: null, reads: 0, withSenders: 0, streak: 0 };
      this.#apps.set(key, counter);
      fillInVersion(counter, this.#alarm.appVersionFn, pid);
    }
    counter.reads += 1;
    if (senders > 0) counter.withSenders += 1;
    counter.streak = senders > 0 ? 0 : counter.streak + 1;
    const { streak, reads, withSenders, version } = counter;
    if (streak === SENDER_MISS_STREAK)
      this.#fire({ app: key, streak, reads, with_senders: withSenders, version });
  }

  noteWebRow(host: string, isAuthored: boolean, day: string): void {
    if (!WEB_SENDER_HOSTS.has(host)) return;
    const known = this.#hosts.get(host);
    const counter = known?.day === day ? known : { day, rows: 0, authored: 0 };
    this.#hosts.set(host, counter);
    counter.rows += 1;
    if (isAuthored) counter.authored += 1;
    if (counter.authored === 0 && counter.rows === WEB_SENDER_MIN_ROWS)
      this.#fire({ host, rows: counter.rows, day });
  }

  results(): DriftResult[] {
    const apps = [...this.#apps].map(([key, { version, reads, withSenders, streak }]) => ({
      ...resultOf(`${key}-app-senders`, streak >= SENDER_MISS_STREAK, withSenders),
      candidates: reads,
      rejected_candidates: streak,
      versions: version ? { [version]: reads } : {},
    }));
    const hosts = [...this.#hosts].map(([host, { rows, authored }]) => ({
      ...resultOf(`${host}-web-senders`, authored === 0 && rows >= WEB_SENDER_MIN_ROWS, authored),
      candidates: rows,
      rejected_candidates: rows - authored,
      versions: {},
    }));
    return [...apps, ...hosts];
  }

  #fire(fields: Record<string, unknown>): void {
    this.#alarm.logger.log({ evt: 'sender_drift', ...fields });
    startQuietly(() => this.#alarm.onDrift());
  }
}

function resultOf(agent: string, isDrifted: boolean, withSenders: number): DriftResult {
  const counts = { files: 0, prompts: withSenders, details: [] };
  if (isDrifted) return { agent, status: 'drift', reason: 'senders_missing', ...counts };
  return { agent, status: withSenders > 0 ? 'healthy' : 'no_data', ...counts };
}
