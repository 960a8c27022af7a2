import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { ONE_HOUR_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { EndpointModule } from '../../backend/backend.ts';
import { startDayBackend } from './backend.ts';
import { filesBelow } from './filesBelow.ts';
import type { InterruptedDayOptions, LifeMessage, TorturerMessage } from './interruptedDay.ts';
import { type Facts, LASTING_FACTS, misplacedLinks, readFacts, unsharedRows } from './keptFacts.ts';
import { beginMoment, readMoment } from './moment.ts';
import type { PlayedProcess } from './playedProcess.ts';
import { type DayEvent, needsProgram, type RecordedDay, readRecordedDay } from './recordedDay.ts';
import { readMails } from './results.ts';
import { mountSmallDisk, type SmallDisk } from './smallDisk.ts';
import { marksInFiles, watchRequests } from './strayMarks.ts';
import { Surroundings } from './surroundings.ts';
import { readTimeline, type TimelineEntry } from './timeline.ts';
import { timeOfDay } from './timeOfDay.ts';

/** The visit that is going on is saved every half minute, and one of less than ten seconds is none. */
const UNSAVED_MS = 45_000;
/** A call is only recognised after half a minute. */
const SETTLING_IN_MS = 45_000;
const LONGEST_ABSENCE_MIN = 10;
const LONGEST_CALM_MS = 400;
const LONGEST_TROUBLE_MS = 200;
/** Files that only grow: a computer that loses its power can lose their ends. */
const GROWING_FILES = /^(logs\/task-.*\.jsonl|[^/]*\.sqlite-wal)$/;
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
  /** Two people take turns at the computer. */
  switchesAccounts?: boolean;
}

const upTo = (limit: number): number => Math.random() * limit;
const oneOf = <T>(list: readonly T[]): T => list[Math.floor(upTo(list.length))];

/**
 * A day on which the program is killed again and again, finds the ends of its files cut off, writes to a full disk and
 * asks a backend that fails. Or one on which somebody else signs in, again and again.
 */
export class TorturedDay {
  readonly gaps: Gap[] = [];
  /** What was done to the program, and when in the day. */
  readonly history: string[] = [];
  /** Everything that went wrong beside the timeline itself. */
  readonly problems: string[] = [];
  timeline: TimelineEntry[] = [];
  facts!: Facts;
  kills = 0;
  switches = 0;
  readonly #options: TorturedDayOptions;
  readonly #day: RecordedDay;
  readonly #folder = mkdtempSync(join(tmpdir(), 'tortured-'));
  readonly #user = join(this.#folder, 'user');
  readonly #moment = join(this.#folder, 'moment');
  readonly #reported = join(this.#folder, 'reported');
  readonly #disk: SmallDisk | null = mountSmallDisk(this.#user);
  readonly #settled = new Set<string>();
  /** The answers that later events refer to. */
  readonly #answers: Record<string, unknown> = {};
  #surroundings!: Surroundings;
  /** So many of the day's events are over. */
  #eventsOver = 0;
  /** The person or a colleague is doing something. The rest of the day builds on it, so it has to work. */
  #isSparing = false;
  #fullDisk: Gap = { fromMs: 0, toMs: 0 };
  #backendFault: (typeof BACKEND_FAULTS)[number] | null = null;
  #isTroubled = false;
  #life: ChildProcess | null = null;

  constructor(options: TorturedDayOptions) {
    this.#options = options;
    this.#day = readRecordedDay(options.path);
    beginMoment(this.#moment, this.#day.start);
    beginMoment(this.#reported, 0);
  }

  async play(): Promise<void> {
    const { problems } = this;
    const [day, folder, user] = [this.#day, this.#folder, this.#user];
    const before = [watchRequests(problems), this.#failAsTold];
    const backend = await startDayBackend(day, folder, () => this.#now(), { before });
    this.#surroundings = new Surroundings(day, folder, backend);
    try {
      await this.#live({ url: backend.url, anonKey: backend.anonKey });
      // The backend sends what is due when somebody looks.
      await readMails(backend.url);
      this.timeline = readTimeline(user);
      this.facts = readFacts(folder);
      problems.push(
        ...(this.#options.switchesAccounts
          ? marksInFiles(folder)
          : [...unsharedRows(folder), ...misplacedLinks(folder)]),
      );
      const kept = new Set(this.#lastingThings());
      for (const thing of this.#settled) if (!kept.has(thing)) problems.push(`settled and lost: ${thing}`);
    } finally {
      await this.#surroundings.colleagues.switchOff();
      await backend.stop();
      this.#disk?.remove();
      // Windows removes no file that a failed run still holds open, and that must not hide the failure.
      await rm(folder, { recursive: true, force: true }).catch(() => undefined);
    }
  }

  #lastingThings(): string[] {
    const rows = readTimeline(this.#user).filter(({ settled }) => settled);
    const facts = readFacts(this.#folder);
    const names = LASTING_FACTS.flatMap((kind) => facts[kind].map(({ name }) => `${kind} ${name}`));
    return [...rows.map((row) => JSON.stringify(row)), ...names];
  }

  async #live(backend: InterruptedDayOptions['backend']): Promise<void> {
    const [day, options] = [this.#day, this.#options];
    let trouble: Promise<void> | null = null;
    for (let fromMs: number | null = day.start; fromMs !== null; ) {
      const life = this.#start(fromMs, backend);
      this.#life = life;
      life.on('message', (message: LifeMessage) => void this.#hear(message));
      // Unlike `exit`, `close` comes only after the process's last message.
      const ended = once(life, 'close');
      if (trouble === null) {
        // Without an account there is nothing to record, so the very first start is left in peace.
        await Promise.race([ended, once(life, 'message')]);
        this.#isTroubled = options.kills > 0;
        trouble = this.#makeTrouble();
      }
      if (this.kills < options.kills) await this.#kill(life, fromMs);
      else this.#isTroubled = false;
      fromMs = await this.#afterwards(fromMs, await ended);
    }
    this.#isTroubled = false;
    await trouble;
  }

  async #hear(message: LifeMessage): Promise<void> {
    switch (message.type) {
      case 'recording':
        return this.#closeGap(message.fromMs + SETTLING_IN_MS);
      case 'reached':
        return this.#playSurroundings(message.event);
      case 'over':
        this.#eventsOver++;
        Object.assign(this.#answers, message.answers);
        this.#isSparing = false;
        return;
      case 'switched':
        this.switches++;
        return this.#note(message.how);
      case 'refused':
        return this.#note(message.how);
      case 'problem':
        this.problems.push(`${timeOfDay(this.#now())} ${message.what}`);
    }
  }

  async #playSurroundings(event: DayEvent): Promise<void> {
    // The next process will come to this event again.
    if (this.#life?.killed) return;
    this.#isSparing = true;
    // A block has to be kept whatever is going on.
    if ((needsProgram(event) && !event.blocked) || event.who || event.end) this.#endTrouble();
    // The evening is for catching up.
    if (event.end) this.#isTroubled = false;
    await this.#surroundings.happen(event);
    this.#tell({ type: 'goOn' });
  }

  #tell(message: TorturerMessage): void {
    // The process may have ended by now, which is no failure.
    this.#life?.send(message, () => undefined);
  }

  #now(): number {
    return readMoment(this.#moment);
  }

  #note(what: string, atMs = this.#now()): void {
    this.history.push(`${timeOfDay(atMs)} ${what}`);
  }

  #start(fromMs: number, backend: InterruptedDayOptions['backend']): ChildProcess {
    const options = this.#options;
    const life: InterruptedDayOptions = {
      path: options.path,
      folder: this.#user,
      moment: this.#moment,
      reported: this.#reported,
      backend,
      fromMs,
      home: this.#surroundings.home,
      eventsOver: this.#eventsOver,
      answers: this.#answers,
      switchesAccounts: options.switchesAccounts === true,
    };
    return options.program.start(life);
  }

  /** Kills the program at any moment of what is left of the day. */
  async #kill(life: ChildProcess, fromMs: number): Promise<void> {
    const [day, options] = [this.#day, this.#options];
    const leftMs = day.start + day.events.at(-1)!.at - fromMs;
    const killAtMs = fromMs + upTo((2 * leftMs) / (options.kills - this.kills + 1));
    // Some die before they have fully started.
    if (this.kills % 4 === 3) await wait(upTo(500));
    else while (life.exitCode === null && this.#now() < killAtMs) await wait(1);
    await wait(upTo(5));
    while (life.exitCode === null && this.#isSparing) await wait(1 + upTo(20));
    life.kill('SIGKILL');
  }

  /** Answers when the program starts again, or null when the day was over. */
  async #afterwards(fromMs: number, [code, signal]: (number | string | null)[]): Promise<number | null> {
    if (signal === null) {
      if (code !== 0) this.problems.push(`the program ended with code ${code}`);
      return null;
    }
    this.kills++;
    const diedMs = Math.max(fromMs, this.#now());
    this.#note('killed', diedMs);
    const file = upTo(1) < 0.4 && oneOf(growingFiles(this.#user));
    if (file) {
      this.gaps.unshift(...cutOff(join(this.#user, file)));
      this.#note(`${file} cut off`, diedMs);
    }
    for (const thing of this.#lastingThings()) this.#settled.add(thing);
    const { start, events } = this.#day;
    // A person who needs the program for something starts it then.
    const neededMs =
      start + (events.slice(this.#eventsOver).find(needsProgram)?.at ?? Number.POSITIVE_INFINITY);
    const absenceMs = Math.round(upTo(LONGEST_ABSENCE_MIN)) * ONE_MINUTE_MS;
    const startsMs = Math.max(diedMs, Math.min(diedMs + absenceMs, neededMs));
    this.#note('started again', startsMs);
    this.#closeGap(diedMs);
    this.gaps.unshift(...this.#forgottenPrompts(diedMs, startsMs));
    this.gaps.push({ fromMs: this.#savedUntil(diedMs), toMs: Number.POSITIVE_INFINITY });
    return startsMs;
  }

  #closeGap(atMs: number): void {
    const last = this.gaps.at(-1);
    if (last?.toMs === Number.POSITIVE_INFINITY) last.toMs = atMs;
  }

  /** What the program had on disk when it died. A page is told only at its end, and then as a whole. */
  #savedUntil(diedMs: number): number {
    const visits = this.#day.events.flatMap(({ at, visit }) => {
      const startMs = this.#day.start + at;
      return visit ? [{ startMs, endMs: startMs + visit.seconds * 1000 }] : [];
    });
    // What a full disk refused is written within half a minute of its end, but not while the computer sleeps.
    const sinceFullMs = this.#awakeBetween(Math.min(this.#fullDisk.toMs, diedMs), diedMs);
    const refusedFromMs = sinceFullMs < UNSAVED_MS ? this.#fullDisk.fromMs : diedMs;
    const lost = visits.filter(({ endMs }) => endMs >= refusedFromMs && endMs <= diedMs);
    return Math.min(refusedFromMs - UNSAVED_MS, ...lost.map(({ startMs }) => startMs));
  }

  #awakeBetween(fromMs: number, toMs: number): number {
    let [awakeMs, sinceMs, isAsleep] = [0, fromMs, false];
    for (const { at, sleep = isAsleep } of this.#day.events) {
      if (sleep === isAsleep) continue;
      const atMs = Math.min(Math.max(this.#day.start + at, fromMs), toMs);
      if (sleep) awakeMs += atMs - sinceMs;
      sinceMs = atMs;
      isAsleep = sleep;
    }
    return isAsleep ? awakeMs : awakeMs + toMs - sinceMs;
  }

  /** A prompt names the work that follows it. A program that started afterwards doesn't know that it goes on. */
  #forgottenPrompts(diedMs: number, startsMs: number): Gap[] {
    return this.#day.events
      .filter(({ prompt }) => prompt)
      .map(({ at }) => this.#day.start + at)
      .filter((promptedMs) => promptedMs <= startsMs && promptedMs + ONE_HOUR_MS > diedMs)
      .map((promptedMs) => ({ fromMs: diedMs, toMs: promptedMs + ONE_HOUR_MS }));
  }

  async #makeTrouble(): Promise<void> {
    while (this.#isTroubled) {
      await wait(upTo(LONGEST_CALM_MS));
      if (this.#isSparing || !this.#isTroubled) continue;
      if (upTo(1) < 0.5) {
        // So soon after the last full disk, the program had no time to write in between.
        const isSameAsLast = this.#now() - this.#fullDisk.toMs < UNSAVED_MS;
        const fromMs = isSameAsLast ? this.#fullDisk.fromMs : this.#now();
        this.#fullDisk = { fromMs, toMs: Number.POSITIVE_INFINITY };
        this.#fillDisk(true);
        this.#note('disk full');
      } else {
        this.#backendFault = oneOf(BACKEND_FAULTS);
        this.#note(`backend ${this.#backendFault}`);
      }
      await wait(upTo(LONGEST_TROUBLE_MS));
      this.#endTrouble();
    }
  }

  #endTrouble(): void {
    if (this.#fullDisk.toMs === Number.POSITIVE_INFINITY) {
      this.#fillDisk(false);
      this.#fullDisk.toMs = this.#now();
    } else if (this.#backendFault === null) return;
    this.#backendFault = null;
    this.#note('all well');
  }

  #fillDisk(isFull: boolean): void {
    if (this.#disk === null) this.#tell({ type: 'disk', isFull });
    else if (isFull) this.#disk.fill();
    else this.#disk.free();
  }

  readonly #failAsTold: EndpointModule = ({ http }) => {
    http.use((request, response, next) => {
      if (this.#backendFault === 'away') request.socket.destroy();
      else if (this.#backendFault === 'overloaded') response.status(503).json({ error: 'overloaded' });
      else if (this.#backendFault === 'nonsense')
        response.send('<html>Accept the terms of this network</html>');
      else next();
    });
  };
}

function growingFiles(folder: string): string[] {
  return filesBelow(folder).filter(
    (file) => GROWING_FILES.test(file) && statSync(join(folder, file)).size > 0,
  );
}

/**
 * SQLite has its log on the disk before it folds that into the main file: so much of it no power failure takes. Without an
 * index, the log was being closed, and all of it is folded.
 */
function foldedBytes(log: string, content: Buffer): number {
  const index = log.replace(/wal$/, 'shm');
  if (!existsSync(index)) return content.length;
  const [headerBytes, frameBytes] = [32, 24 + content.readUInt32BE(8)];
  return Math.min(content.length, headerBytes + readFileSync(index).readUInt32LE(96) * frameBytes);
}

/** Cuts some bytes off a file, and answers the visits and typed lines that are gone with them. */
function cutOff(path: string): Gap[] {
  const content = readFileSync(path);
  const safe = path.endsWith('-wal') ? foldedBytes(path, content) : 0;
  const left = Math.max(safe, content.length - Math.ceil(upTo(2000)));
  truncateSync(path, left);
  if (!/(spans|deltas)\.jsonl$/.test(path)) return [];
  const cut = content.toString('utf8', content.subarray(0, left).lastIndexOf('\n') + 1);
  const visits = cut.matchAll(/"first_opened_at":(\d+),"last_active_at":(\d+)/g);
  const lines = cut.matchAll(/^\{"ts":(\d+)/gm);
  return [...visits, ...lines].map(([, fromMs, toMs = fromMs]) => ({
    fromMs: Number(fromMs),
    toMs: Number(toMs),
  }));
}
