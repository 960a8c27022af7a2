import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import type { EndpointModule } from '../../backend/backend.ts';
import { startDayBackend } from './backend.ts';
import type { InterruptedDayOptions } from './interruptedDay.ts';
import { beginMoment, readMoment } from './moment.ts';
import type { PlayedProcess } from './playedProcess.ts';
import { type RecordedDay, readRecordedDay } from './recordedDay.ts';
import { mountSmallDisk, type SmallDisk } from './smallDisk.ts';
import { readTimeline, type TimelineEntry } from './timeline.ts';

/** The visit that is going on is saved every half minute, and one of less than ten seconds is none. */
const UNSAVED_MS = 45_000;
/** A call is only recognised after half a minute. */
const SETTLING_IN_MS = 45_000;
const LONGEST_ABSENCE_MIN = 10;
const LONGEST_CALM_MS = 400;
const LONGEST_TROUBLE_MS = 200;
/** Files that only grow: a computer that loses its power can lose their ends. */
const GROWING_FILES = [
  'logs/task-spans.jsonl',
  'logs/task-attributions.jsonl',
  'logs/task-inference.jsonl',
  'task-events.sqlite-wal',
];
const BACKEND_FAULTS = ['away', 'overloaded', 'nonsense'] as const;

/** A stretch of the day that the program could not record. */
export interface Gap {
  fromMs: number;
  toMs: number;
}

export interface TorturedDayOptions {
  program: PlayedProcess;
  /** The recorded day. */
  path: string;
  kills: number;
}

const upTo = (limit: number): number => Math.random() * limit;
const oneOf = <T>(list: readonly T[]): T => list[Math.floor(upTo(list.length))];
export const timeOfDay = (ms: number): string => new Date(ms).toISOString().slice(11, 19);

/**
 * A day on which the program is killed again and again, finds the ends of its files cut off, writes to a full disk and
 * asks a backend that fails.
 */
export class TorturedDay {
  readonly gaps: Gap[] = [];
  /** What was done to the program, and when in the day. */
  readonly history: string[] = [];
  /** Everything that went wrong beside the timeline itself. */
  readonly problems: string[] = [];
  timeline: TimelineEntry[] = [];
  kills = 0;
  private readonly options: TorturedDayOptions;
  private readonly day: RecordedDay;
  private readonly folder = mkdtempSync(join(tmpdir(), 'tortured-'));
  private readonly user = join(this.folder, 'user');
  private readonly moment = join(this.folder, 'moment');
  private readonly reported = join(this.folder, 'reported');
  private readonly disk: SmallDisk | null = mountSmallDisk(this.user);
  private readonly settled = new Set<string>();
  private fullDisk: Gap = { fromMs: 0, toMs: 0 };
  private backendFault: (typeof BACKEND_FAULTS)[number] | null = null;
  private isTroubled = false;
  private life: ChildProcess | null = null;

  constructor(options: TorturedDayOptions) {
    this.options = options;
    this.day = readRecordedDay(options.path);
    beginMoment(this.moment, this.day.start);
    beginMoment(this.reported, 0);
  }

  async play(): Promise<void> {
    try {
      await this.live();
      this.timeline = readTimeline(this.user);
    } finally {
      this.disk?.remove();
      rmSync(this.folder, { recursive: true, force: true });
    }
    const kept = new Set(this.timeline.map((entry) => JSON.stringify(entry)));
    for (const entry of this.settled) if (!kept.has(entry)) this.problems.push(`settled and lost: ${entry}`);
  }

  private async live(): Promise<void> {
    const { day, folder, options } = this;
    const backend = await startDayBackend(day, folder, () => this.now(), { before: [this.failAsTold] });
    let trouble: Promise<void> | null = null;
    for (let fromMs: number | null = day.start; fromMs !== null; ) {
      const life = this.start(fromMs, backend);
      this.life = life;
      life.once('message', (recordsFromMs: number) => this.closeGap(recordsFromMs + SETTLING_IN_MS));
      const ended = once(life, 'exit');
      if (trouble === null) {
        // Without an account there is nothing to record, so the very first start is left in peace.
        await Promise.race([ended, once(life, 'message')]);
        this.isTroubled = options.kills > 0;
        trouble = this.makeTrouble();
      }
      if (this.kills < options.kills) await this.kill(life, fromMs);
      else this.isTroubled = false;
      fromMs = await this.afterwards(fromMs, await ended);
    }
    this.isTroubled = false;
    await trouble;
    await backend.stop();
  }

  private now(): number {
    return readMoment(this.moment);
  }

  private note(what: string, atMs = this.now()): void {
    this.history.push(`${timeOfDay(atMs)} ${what}`);
  }

  private start(fromMs: number, backend: InterruptedDayOptions['backend']): ChildProcess {
    const { user: folder, moment, reported, options } = this;
    const life: InterruptedDayOptions = {
      path: options.path,
      folder,
      moment,
      reported,
      backend,
      fromMs,
    };
    return options.program.start(life);
  }

  /** At any moment of what is left of the day. */
  private async kill(life: ChildProcess, fromMs: number): Promise<void> {
    const { day, options } = this;
    const leftMs = day.start + day.events.at(-1)!.at - fromMs;
    const killAtMs = fromMs + upTo((2 * leftMs) / (options.kills - this.kills + 1));
    // Some die before they have fully started.
    if (this.kills % 4 === 3) await wait(upTo(500));
    else while (life.exitCode === null && this.now() < killAtMs) await wait(1);
    await wait(upTo(5));
    life.kill('SIGKILL');
  }

  /** Answers when the program starts again, or null when the day was over. */
  private async afterwards(
    fromMs: number,
    [code, signal]: (number | string | null)[],
  ): Promise<number | null> {
    if (signal === null) {
      if (code !== 0) this.problems.push(`the program ended with code ${code}`);
      return null;
    }
    this.kills++;
    const diedMs = Math.max(fromMs, this.now());
    this.note('killed', diedMs);
    if (upTo(1) < 0.3) {
      const file = oneOf(GROWING_FILES);
      this.gaps.unshift(...cutOff(join(this.user, file)));
      this.note(`${file} cut off`, diedMs);
    }
    for (const entry of readTimeline(this.user)) if (entry.settled) this.settled.add(JSON.stringify(entry));
    const startsMs = diedMs + Math.round(upTo(LONGEST_ABSENCE_MIN)) * ONE_MINUTE_MS;
    this.note('started again', startsMs);
    this.closeGap(diedMs);
    this.gaps.push({ fromMs: this.savedUntil(diedMs), toMs: Number.POSITIVE_INFINITY });
    return startsMs;
  }

  private closeGap(atMs: number): void {
    const last = this.gaps.at(-1);
    if (last?.toMs === Number.POSITIVE_INFINITY) last.toMs = atMs;
  }

  /** What the program had on disk when it died. A page is told only at its end, and then as a whole. */
  private savedUntil(diedMs: number): number {
    const visits = this.day.events.flatMap(({ at, visit }) => {
      const startMs = this.day.start + at;
      return visit ? [{ startMs, endMs: startMs + visit.seconds * 1000 }] : [];
    });
    // What a full disk refused is written within half a minute of its end.
    const refusedFromMs = this.fullDisk.toMs > diedMs - UNSAVED_MS ? this.fullDisk.fromMs : diedMs;
    const lost = visits.filter(({ endMs }) => endMs >= refusedFromMs && endMs <= diedMs);
    return Math.min(refusedFromMs - UNSAVED_MS, ...lost.map(({ startMs }) => startMs));
  }

  private async makeTrouble(): Promise<void> {
    while (this.isTroubled) {
      await wait(upTo(LONGEST_CALM_MS));
      if (upTo(1) < 0.5) {
        // It had no time to write in between.
        const isSameAsLast = this.now() - this.fullDisk.toMs < UNSAVED_MS;
        const fromMs = isSameAsLast ? this.fullDisk.fromMs : this.now();
        this.fullDisk = { fromMs, toMs: Number.POSITIVE_INFINITY };
        this.fillDisk(true);
        this.note('disk full');
      } else {
        this.backendFault = oneOf(BACKEND_FAULTS);
        this.note(`backend ${this.backendFault}`);
      }
      await wait(upTo(LONGEST_TROUBLE_MS));
      this.fillDisk(false);
      if (this.backendFault === null) this.fullDisk.toMs = this.now();
      this.backendFault = null;
      this.note('all well');
    }
  }

  private fillDisk(isFull: boolean): void {
    if (this.disk === null) {
      // It may have died by now.
      this.life?.send(isFull, () => undefined);
    } else if (isFull) this.disk.fill();
    else this.disk.free();
  }

  private readonly failAsTold: EndpointModule = ({ http }) => {
    http.use((request, response, next) => {
      if (this.backendFault === 'away') request.socket.destroy();
      else if (this.backendFault === 'overloaded') response.status(503).json({ error: 'overloaded' });
      else if (this.backendFault === 'nonsense')
        response.send('<html>Accept the terms of this network</html>');
      else next();
    });
  };
}

/** Cuts some bytes off a file, and answers the visits that are gone with them. */
function cutOff(path: string): Gap[] {
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  if (size === 0) return [];
  const left = Math.max(0, size - Math.ceil(upTo(2000)));
  const content = readFileSync(path);
  truncateSync(path, left);
  if (!path.endsWith('spans.jsonl')) return [];
  const cut = content.toString('utf8', content.subarray(0, left).lastIndexOf('\n') + 1);
  const visits = cut.matchAll(/"first_opened_at":(\d+),"last_active_at":(\d+)/g);
  return [...visits].map(([, fromMs, toMs]) => ({ fromMs: Number(fromMs), toMs: Number(toMs) }));
}
