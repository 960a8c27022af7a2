import { startQuietly } from '../engine/engine.ts';
import { fillInVersion } from './appVersion.ts';
import type { DriftAlarm } from './senderDrift.ts';
import { TITLE_MISS_STREAK, type TitleShapeReport, titleShapeFromRaw } from './titleMinerShape.ts';

export interface TitleMinerStat {
  app: string;
  key: string;
  version: string | null;
  walks_ok: number;
  titled: number;
  /** Walks in a row without a title. */
  streak: number;
  /** Of the latest walk; the walk itself is never kept. */
  report: TitleShapeReport | null;
}

/** Notices when an application's update hides its conversations' titles. Counts for the life of the process. */
export class TitleMinerCounters {
  readonly #alarm: DriftAlarm;
  readonly #stats = new Map<string, TitleMinerStat>();

  constructor(alarm: DriftAlarm) {
    this.#alarm = alarm;
  }

  noteWalk(app: string, pid: number, raw: unknown, isTitled: boolean): void {
    const key = app.toLowerCase();
    let stat = this.#stats.get(key);
    if (!stat) {
      stat = { app, key, version: null, walks_ok: 0, titled: 0, streak: 0, report: null };
      this.#stats.set(key, stat);
      fillInVersion(stat, this.#alarm.appVersionFn, pid);
    }
    stat.walks_ok += 1;
    stat.report = titleShapeFromRaw(raw, app);
    if (isTitled) stat.titled += 1;
    stat.streak = isTitled ? 0 : stat.streak + 1;
    if (stat.streak !== TITLE_MISS_STREAK) return;
    const { streak, walks_ok, titled, report, version } = stat;
    const shape = { view: report?.view ?? null, missing: report?.missing ?? null };
    this.#alarm.logger.log({ evt: 'title_miner_drift', app, streak, walks_ok, titled, ...shape, version });
    startQuietly(() => this.#alarm.onDrift());
  }

  stats(): TitleMinerStat[] {
    return [...this.#stats.values()].map((stat) => ({ ...stat }));
  }
}
