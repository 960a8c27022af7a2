import { join } from 'node:path';
import { ONE_MINUTE_MS, shiftDateKey } from '@workmosaic/shared';
import { createInstaller } from '../../src/platform/workbench/installedApplications.ts';
import { promptAgent } from '../../src/platform/workbench/playedAgents.ts';
import { commitAndPush } from '../../src/platform/workbench/playedRepositories.ts';
import {
  openConversation,
  receiveLine,
  typeLine,
} from '../../src/platform/workbench/playedWindows/playedApps.ts';
import { type DesktopApplication, ScriptedDesktop } from '../../src/platform/workbench/scriptedDesktop.ts';
import { formatDayInTz } from '../../src/utils/dayInTz.ts';
import { JumpingClock } from '../../src/utils/testing/jumpingClock.ts';
import { connectSource } from './connectSource.ts';
import { type BackendAddress, Network } from './network.ts';
import { fillIn } from './placeholders.ts';
import { PlayedProgram, type ShownNotice } from './program.ts';
import type { DayEvent, Happening, Setting, Visit } from './recordedDay.ts';

export const ACCOUNT = 'ada@example.com';
const STEP_MS = 5000;
/** A person tries to sign in once a minute. */
const LONGEST_PATIENCE_MIN = 60;
/** How long a person takes to sign in. */
const SIGN_IN_MS = 20_000;
/** Extensions report what is watched in pieces of this length. */
const WATCHED_PIECE_MS = 5 * ONE_MINUTE_MS;
const ANSWER_STEP_MS = 100;
const LONGEST_ANSWER_MS = 10 * ONE_MINUTE_MS;
/** Long enough for the last stretch to be named and to become final. */
const EVENING_MS = 30 * ONE_MINUTE_MS;

export interface DayPlayerOptions {
  backend: BackendAddress;
  /** The program's files. */
  folder: string;
  /** The person's own folder, where it doesn't lie among the program's files. */
  home?: string;
  /** The mail address of whoever signs in first. */
  account?: string;
  /** The applications lie in the played home, with their icons, as on the workbench. */
  installsApplications?: boolean;
  /** Told ahead of every few seconds of the day, with the instant at which they will be over. */
  onTimePasses?: (untilMs: number) => void;
  /** Told with the end of every visit that the program has heard of. */
  onVisitReported?: (endMs: number) => void;
}

interface RunningVisit extends Visit {
  /** As the clock showed it then: an extension doesn't learn that it was set. */
  startMs: number;
  /** The same instant of the recording. */
  begunMs: number;
  /** When it ends if nothing cuts it short. */
  endsMs: number;
  /** For how long the person has typed or clicked, and when they last did. */
  inputMs: number;
  lastInputMs: number;
}

interface EndedVisit extends RunningVisit {
  /** For how long a film played. */
  playedMs: number;
}

/**
 * Plays the person, their applications and their browser's extension around the running program. It takes the whole
 * process: its network and its time zone.
 */
export class DayPlayer {
  readonly clock: JumpingClock;
  /** The mail addresses of everybody who signed in, by user id. */
  readonly accounts = new Map<string, string>();
  readonly desktop: ScriptedDesktop;
  /** The played person's own folder. */
  readonly home: string;
  readonly network: Network;
  readonly notices: ShownNotice[] = [];
  /** Null until it is started. */
  program: PlayedProgram | null = null;
  readonly #day: Setting;
  readonly #options: DayPlayerOptions;
  #visit: RunningVisit | null = null;
  /** What the browser came in front of, and gives way to once the person has left its pages. */
  #behindBrowser: DesktopApplication | null = null;
  /** Visits that ended while no program ran: the extension's socket keeps them. */
  readonly #unreported: EndedVisit[] = [];
  #clockErrorMs = 0;

  constructor(day: Setting, options: DayPlayerOptions) {
    process.env.TZ = day.timezone;
    this.#day = day;
    this.#options = options;
    this.network = new Network(options.backend);
    this.clock = new JumpingClock(day.start, () => this.network.isBusy() || this.program?.isBusy() === true);
    this.home = options.home ?? join(options.folder, 'home');
    const install = options.installsApplications ? createInstaller(day.platform, this.home) : undefined;
    this.desktop = new ScriptedDesktop(day.platform, this.clock, install);
  }

  /**
   * Starts the program. Until then the person is there all the same, and nobody records it. An earlier program may have
   * heard of the visits until some moment.
   */
  async begin({ reportedUntilMs = 0 } = {}): Promise<void> {
    const { desktop, clock, home, notices } = this;
    this.program = await PlayedProgram.start({ desktop, clock, home, notices, folder: this.#options.folder });
    if (this.program.isWaitingForFile()) return;
    if (!this.program.isSignedIn()) await this.#signIn(this.#options.account ?? ACCOUNT);
    await this.#reportMissed(reportedUntilMs);
  }

  async #reportMissed(reportedUntilMs = 0): Promise<void> {
    for (const visit of this.#unreported.splice(0)) {
      if (visit.endsMs > reportedUntilMs) await this.#report(visit);
    }
  }

  async live(events: readonly DayEvent[]): Promise<void> {
    for (const event of events) {
      await this.passUntil(this.#day.start + event.at);
      if (event.end) return;
      await this.happen(event);
    }
  }

  /** The person leaves, and the program quits once the last stretch had the time to become final. */
  async end(): Promise<void> {
    await this.leave();
    await this.quit();
  }

  async leave(): Promise<void> {
    await this.#endVisit();
    if (this.desktop.atKeyboard) this.desktop.setAtKeyboard(false);
    this.desktop.setAsleep(false);
    await this.#pass(this.clock.now() + EVENING_MS);
  }

  async quit(): Promise<void> {
    await this.program?.quit();
  }

  /** Asks as a page would. Time passes only if the answer waits for that. */
  async ask(channel: string, ...args: unknown[]): Promise<unknown> {
    const { clock, program } = this;
    if (!program) return undefined;
    const today = formatDayInTz(new Date(clock.now()), this.desktop.timeZone);
    const known = { today, yesterday: shiftDateKey(today, -1), now: clock.now() };
    let isAnswered = false;
    const answer = program.ask(channel, ...fillIn(args, known)).finally(() => {
      isAnswered = true;
    });
    answer.catch(() => undefined);
    await clock.advanceTo(clock.now());
    for (const giveUpMs = clock.now() + LONGEST_ANSWER_MS; !isAnswered; ) {
      if (clock.now() >= giveUpMs) throw new Error(`'${channel}' was never answered`);
      await clock.advanceTo(clock.now() + ANSWER_STEP_MS);
    }
    return answer;
  }

  forgetShown(): void {
    this.program?.forgetShown();
  }

  async #signIn(email: string): Promise<void> {
    if (!this.program) return;
    for (let tries = 0; tries < LONGEST_PATIENCE_MIN; tries++) {
      const userId = await this.program.signIn(email);
      if (userId !== null) {
        this.accounts.set(userId, email);
        await this.program.set(this.#day.settings);
        return;
      }
      await this.#pass(this.clock.now() + ONE_MINUTE_MS);
    }
    throw new Error(`${email} could not sign in`);
  }

  async #switchAccount(email: string): Promise<void> {
    await this.program?.signOut();
    await this.#pass(this.clock.now() + SIGN_IN_MS);
    await this.#signIn(email);
  }

  /** Plays what an event says, and passes on the answer to its request. */
  async happen(event: Happening): Promise<unknown> {
    const { desktop } = this;
    const { input, focus, visit, lock, sleep, call, playing } = event;
    if (focus || event.conversation || visit || lock || sleep || event.account) await this.#endVisit();
    if (event.account !== undefined) await this.#switchAccount(event.account);
    if (input !== undefined) desktop.setAtKeyboard(input);
    if (focus) this.#bringToFront({ name: focus.app, title: focus.title, pid: focus.pid });
    // Connects the extension first, or a long first visit would count as browsing without it.
    if (visit && !this.program?.isWaitingForFile()) await this.program?.extensionOf(visit.browser);
    if (visit) this.#beginVisit(visit);
    await this.#converse(event);
    if (event.prompt) promptAgent({ os: desktop.os, home: this.home }, event.prompt, this.clock.now());
    if (event.push) commitAndPush(this.home, event.push, this.clock.now());
    if (event.blocked) await this.program?.reportBlock(event.blocked);
    if (lock !== undefined) desktop.setLocked(lock);
    if (sleep !== undefined) desktop.setAsleep(sleep);
    if (call !== undefined) this.#giveOnlyTo(call, 'holdsMicrophone', 'audible');
    if (playing !== undefined) this.#giveOnlyTo(playing, 'audible');
    if (event.backend !== undefined) this.network.isBackendReachable = event.backend;
    if (event.clock !== undefined) this.#setClock(event.clock);
    if (event.zone) desktop.setTimeZone(event.zone);
    if (event.restart) {
      await this.program?.quit();
      await this.begin();
    }
    if (event.connect && this.program) await connectSource(this.program.computer, event.connect);
    if (event.tray) this.program?.clickTray(event.tray);
    if (event.notice) this.program?.clickNotice(event.notice);
    return event.request && this.ask(...event.request);
  }

  #bringToFront({ name, title, pid }: { name: string; title?: string; pid?: number }): void {
    this.#behindBrowser = null;
    this.desktop.bringToFront({ name, ...(title !== undefined && { title }), ...(pid && { pid }) });
  }

  /** What is read and written in the window in front, or on the page. */
  async #converse({ conversation, window, click, write, receive }: Happening): Promise<void> {
    const { desktop, program } = this;
    const visit = this.#visit;
    if (conversation) {
      this.#behindBrowser = null;
      openConversation(desktop, conversation);
    }
    if (window && desktop.front) desktop.place({ name: desktop.front.name, ...window });
    if (visit) {
      if (click) await program?.reportAction(visit, { clicked: click });
      if (write) await program?.reportAction(visit, { typed: write });
      if (receive) await program?.reportAction(visit, { received: receive });
    } else {
      if (write) typeLine(desktop, write);
      if (receive) receiveLine(desktop, receive);
    }
  }

  #giveOnlyTo(application: string | false, ...what: ('audible' | 'holdsMicrophone')[]): void {
    const having = (has: boolean) => Object.fromEntries(what.map((possession) => [possession, has]));
    for (const name of this.desktop.applications.keys()) this.desktop.place({ name, ...having(false) });
    if (application) this.desktop.place({ name: application, ...having(true) });
  }

  #setClock(byMs: number): void {
    this.#clockErrorMs += byMs;
    this.clock.set(this.clock.now() + byMs);
    this.desktop.noteSetClock(byMs);
    if (this.#visit) this.#visit.endsMs += byMs;
  }

  // --- browsing -----------------------------------------------------------------------------------------------

  #beginVisit(visit: Visit): void {
    const front = this.desktop.front;
    const behind = front?.name === visit.browser ? this.#behindBrowser : front;
    this.desktop.bringToFront({ name: visit.browser, title: visit.title });
    this.#behindBrowser = behind;
    const startMs = this.clock.now();
    const endsMs = startMs + visit.seconds * 1000;
    this.#visit = {
      ...visit,
      startMs,
      begunMs: this.recordedNow(),
      endsMs,
      inputMs: 0,
      lastInputMs: startMs,
    };
  }

  async #countVisit(passedMs: number): Promise<void> {
    const { desktop, clock } = this;
    const visit = this.#visit;
    if (!visit || desktop.asleep) return;
    if (desktop.atKeyboard && !desktop.locked) {
      visit.inputMs += passedMs;
      visit.lastInputMs = clock.now();
    }
    const lastedMs = this.recordedNow() - visit.begunMs;
    if (!visit.playing || lastedMs < WATCHED_PIECE_MS || clock.now() >= visit.endsMs) return;
    await this.#endVisit();
    this.#visit = { ...visit, startMs: clock.now(), begunMs: this.recordedNow(), inputMs: 0 };
  }

  async #endVisit(): Promise<void> {
    if (!this.#visit) return;
    const { playing, lastInputMs, begunMs } = this.#visit;
    // Without a film, the visit ends with the person's presence.
    const ended = {
      ...this.#visit,
      endsMs: playing ? this.clock.now() : lastInputMs,
      playedMs: playing ? this.recordedNow() - begunMs : 0,
    };
    this.#visit = null;
    this.#unreported.push(ended);
    if (this.program && !this.program.isWaitingForFile()) await this.#reportMissed();
  }

  async #report({ endsMs: endMs, ...visit }: EndedVisit): Promise<void> {
    const { browser, url, title, tab, extract, startMs, inputMs } = visit;
    await this.program!.reportVisit(browser, {
      ...{ url, title, tab, extract, startMs, endMs },
      inputSeconds: inputMs / 1000,
      mediaSeconds: visit.playedMs / 1000,
    });
    this.#options.onVisitReported?.(endMs);
  }

  // --- time ---------------------------------------------------------------------------------------------------

  /** The instant of the recording, whatever the computer's clock shows. */
  recordedNow(): number {
    return this.clock.now() - this.#clockErrorMs;
  }

  /** Lets time pass until an instant of the recording, whatever the computer's clock shows by then. */
  async passUntil(recordedMs: number): Promise<void> {
    const untilMs = recordedMs + this.#clockErrorMs;
    if (this.#visit && this.#visit.endsMs <= untilMs) {
      await this.#pass(this.#visit.endsMs);
      await this.#endVisit();
    }
    if (this.clock.now() >= untilMs) return;
    // Whoever has left the computer brings nothing to the front.
    if (!this.#visit && this.#behindBrowser && this.desktop.atKeyboard)
      this.#bringToFront(this.#behindBrowser);
    await this.#pass(untilMs);
  }

  async #pass(untilMs: number): Promise<void> {
    const { clock, desktop } = this;
    const options = this.#options;
    while (clock.now() < untilMs) {
      // While a computer sleeps its clock goes on, its timers don't.
      const isAwake = this.program !== null && !desktop.asleep;
      const passedMs =
        isAwake || this.#visit?.playing ? Math.min(untilMs - clock.now(), STEP_MS) : untilMs - clock.now();
      const nextMs = clock.now() + passedMs;
      if (this.program) options.onTimePasses?.(nextMs);
      if (isAwake) {
        await clock.advanceTo(nextMs);
        await this.program?.signInAgainIfAsked();
      } else clock.set(nextMs);
      await this.#countVisit(passedMs);
    }
  }
}
