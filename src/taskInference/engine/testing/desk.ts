import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_MINUTE_MS, type Settings } from '@workmosaic/shared';
import { AccountTurns } from '../../../auth/accountTurns.ts';
import type { CommandResult, TaskTimelineSync } from '../../../commands/commands.ts';
import type { PowerEvent } from '../../../platform/platform.ts';
import type { Span } from '../../../stats/spanStore.ts';
import { TaskEventStore } from '../../../stats/taskEventStore.ts';
import type { callEdgeFunction } from '../../../utils/callEdgeFunction.ts';
import { JumpingClock } from '../../../utils/testing/jumpingClock.ts';
import type { InferredTask, LabelingArtifact, LabelingRequest } from '../../inferTaskClient.ts';
import { type HubCollaborators, PipelineHub, type PipelineHubDeps } from '../../pipelineHub.ts';
import type { NativeFocus } from '../engine.ts';
import { excludedPlaces, isExcluded } from '../exclusions.ts';
import { IDLE_COLLABORATORS } from './idleCollaborators.ts';

export interface DeskOptions {
  /** ISO 8601. */
  startAt?: string;
  settings?: Partial<Settings>;
  collaborators?: Partial<HubCollaborators>;
  deps?: Partial<PipelineHubDeps>;
}

/**
 * One person at one computer, with the real stores in a folder of their own and a backend that names every artifact
 * after its title. Time only passes while the person does something.
 */
export class Desk {
  readonly clock: JumpingClock;
  readonly folder = mkdtempSync(join(tmpdir(), 'desk-'));
  readonly settings: Partial<Settings>;
  hub = new PipelineHub();
  store: TaskEventStore;
  /** How long the backend takes to answer; null while it is away. */
  answerMs: number | null = 0;
  /** The backend's answer; every artifact's title by default. */
  answer: (artifacts: LabelingArtifact[]) => unknown = (artifacts) => ({ tasks: artifacts.map(nameByTitle) });
  /** What the pages were told last. */
  told: TaskTimelineSync | null = null;
  readonly requests: (LabelingRequest & { user_id: string })[] = [];

  readonly #options: DeskOptions;
  readonly #powerListeners = new Map<PowerEvent, Set<() => void>>();
  #lastInputAt: number;
  #signedIn: { id: string } | null = { id: 'ada' };
  #isTyping = false;
  #isPaused = false;
  #turns!: AccountTurns;
  #front: NativeFocus | null = null;

  constructor(options: DeskOptions = {}) {
    this.#options = options;
    this.clock = new JumpingClock(Date.parse(options.startAt ?? '2026-03-10T09:00:00Z'));
    this.#lastInputAt = this.clock.now();
    this.settings = { timezone: 'UTC', last_active_day: this.today(), ...options.settings };
    this.store = new TaskEventStore({ userDataDir: this.folder });
  }

  static async open(options?: DeskOptions): Promise<Desk> {
    const desk = new Desk(options);
    await desk.start();
    return desk;
  }

  async start({ startGated = false } = {}): Promise<void> {
    this.#isPaused = startGated;
    this.#turns = new AccountTurns({
      userDataDir: this.folder,
      currentUserId: () => this.user?.id ?? null,
      pausedUntil: () => (this.#isPaused ? Number.POSITIVE_INFINITY : null),
      isExcludedInFront: () => isExcluded(this.settings, { app: this.#front?.appName }),
      excludedPlaces: () => excludedPlaces(this.settings),
      now: this.clock.now,
      timers: this.clock,
    });
    await this.hub.init({
      userDataDir: this.folder,
      platform: 'darwin',
      startGated,
      clock: this.clock,
      authManager: {
        getCurrentUser: () => this.user,
        ensureValidToken: async () => true,
        getSession: () => null,
      },
      settingsManager: { getSettings: () => this.settings },
      commandRouter: { dispatch: async (command) => this.#syncTimeline(command) },
      powerMonitor: {
        getSystemIdleTime: () => {
          if (this.#isTyping) this.#lastInputAt = this.clock.now();
          return (this.clock.now() - this.#lastInputAt) / 1000;
        },
        on: (event, listener) => {
          const listeners = this.#powerListeners.get(event) ?? new Set();
          this.#powerListeners.set(event, listeners.add(listener));
        },
        removeListener: (event, listener) => void this.#powerListeners.get(event)?.delete(listener),
      },
      taskEventStore: this.store,
      permissions: { hasAccessibilityPermission: () => false, hasScreenRecordingPermission: () => false },
      audioPresence: { available: false, isAppAudible: () => false, micHolders: () => [] },
      buildCollaborators: () => ({ ...IDLE_COLLABORATORS, ...this.#options.collaborators }),
      callEdgeFunctionFn: this.#nameTasks as typeof callEdgeFunction,
      turnsForPages: (isIn) => this.#turns.turnsForPages(isIn),
      forgetWindowTitles: () => undefined,
      ...this.#options.deps,
    });
  }

  get user(): { id: string } | null {
    return this.#signedIn;
  }

  set user(person) {
    this.#signedIn = person;
    this.#turns.follow();
    this.hub.followAccount();
  }

  change(settings: Partial<Settings>): void {
    Object.assign(this.settings, settings);
    this.#turns.follow();
    this.hub.onSettingsChanged();
  }

  /** The program ends and comes back: nothing but the files is left. */
  async restart(options?: { startGated: boolean }): Promise<void> {
    await this.#end();
    await this.#startAgain(options);
  }

  /** The process is killed and comes back: it had no time to write anything. */
  async kill(options?: { startGated: boolean }): Promise<void> {
    this.clock.dropTimers();
    this.#powerListeners.clear();
    this.store.close();
    await this.#startAgain(options);
  }

  async #startAgain(options?: { startGated: boolean }): Promise<void> {
    this.store = new TaskEventStore({ userDataDir: this.folder });
    this.hub = new PipelineHub();
    await this.start(options);
    this.#reportFront();
  }

  async #end(): Promise<void> {
    this.#turns.stop();
    void this.hub.shutdown();
    await this.wait(0);
    this.store.close();
  }

  async close(): Promise<void> {
    await this.#end();
    rmSync(this.folder, { recursive: true, force: true });
  }

  /** A click brings the application to the front. */
  focus(appName: string, title = ''): void {
    this.#front = { appName, title, processId: 42 };
    this.touch();
    this.#reportFront();
  }

  #reportFront(): void {
    if (this.#front) this.hub.onNativeFocusChange(this.#front);
  }

  /** One key press or click. */
  touch(): void {
    this.#lastInputAt = this.clock.now();
  }

  /** Types and clicks in whatever is in front. */
  async work(minutes: number): Promise<void> {
    this.#isTyping = true;
    await this.wait(minutes);
    this.#isTyping = false;
  }

  /** Reads and types on a page; the extension reports the visit when it ends. */
  async browse(url: string, minutes: number, more: Record<string, unknown> = {}): Promise<void> {
    if (this.#front?.appName !== 'Google Chrome') this.focus('Google Chrome');
    const focusStart = this.clock.now();
    await this.work(minutes);
    this.hub.onActivityEntry({
      url,
      tab_id: 7,
      app: 'Google Chrome',
      title: new URL(url).pathname.slice(1),
      focus_start: new Date(focusStart).toISOString(),
      focus_end: new Date(this.clock.now()).toISOString(),
      input_active_seconds: minutes * 60,
      ...more,
    });
    await this.wait(0);
  }

  /** Time passes without any input. */
  async wait(minutes: number): Promise<void> {
    await this.clock.advanceTo(this.clock.now() + minutes * ONE_MINUTE_MS);
  }

  /** Pauses tracking from the tray, does something private, and resumes. */
  async pauseFor(minutes: number): Promise<void> {
    this.touch();
    void this.pause();
    this.#isTyping = true;
    await this.wait(minutes);
    this.#isTyping = false;
    await this.until(this.resume());
  }

  pause(): Promise<void> {
    this.#isPaused = true;
    this.#turns.follow();
    return this.hub.stopTracking('pause');
  }

  resume(): Promise<void> {
    this.#isPaused = false;
    this.#turns.follow();
    return this.hub.resumeTracking('pause');
  }

  /** Lets time pass until something is done. */
  async until(done: Promise<unknown>): Promise<void> {
    let isDone = false;
    void done.then(() => {
      isDone = true;
    });
    for (await this.wait(0); !isDone; ) await this.wait(1 / 12);
  }

  /** The computer sleeps: its clock goes on, its timers don't. */
  sleepFor(minutes: number): void {
    this.power('suspend');
    this.clock.set(this.clock.now() + minutes * ONE_MINUTE_MS);
    this.power('resume');
  }

  power(event: PowerEvent): void {
    for (const listener of this.#powerListeners.get(event) ?? []) listener();
  }

  /** What the scheduler of the days does at midnight. */
  rollDay(): void {
    this.settings.last_active_day = this.today();
  }

  today(): string {
    return new Date(this.clock.now()).toISOString().slice(0, 10);
  }

  /** The stored timeline: title, start and end of day time, active seconds, and whether it is final. */
  rows(userId = 'ada'): [title: string, window: string, activeSec: number, settled: number][] {
    return this.store
      .selectRange({ userId, fromIso: '2000', toIso: '9999' })
      .data.sort((a, b) => a.occurred_at.localeCompare(b.occurred_at))
      .map((row) => [
        row.title,
        row.inference_window!.replaceAll(/\d{4}-\d\d-\d\dT(\d\d:\d\d:\d\d)\.\d{3}Z/g, '$1').slice(1, -1),
        row.active_seconds!,
        row.settled,
      ]);
  }

  ledger(): Span[] {
    return readLines(join(this.folder, 'logs', 'task-spans.jsonl')) as unknown as Span[];
  }

  events(evt?: string): Record<string, unknown>[] {
    const all = readLines(join(this.folder, 'logs', 'task-inference.jsonl'));
    return evt ? all.filter((event) => event.evt === evt) : all;
  }

  async #syncTimeline(command: TaskTimelineSync): Promise<CommandResult> {
    if (command.userId !== this.user?.id) return { ok: false, reason: 'sync_failed' };
    if (command.pushTail) this.told = command;
    const result = this.store.syncTimeline({
      userId: command.userId!,
      freezeRows: command.freeze,
      tailRows: command.tail,
      watermarkMs: command.watermarkMs,
    });
    return result.success ? { ok: true, ...result } : { ok: false, reason: result.error };
  }

  readonly #nameTasks = async (_auth: unknown, _name: string, { body }: { body: never }) => {
    const request: (typeof this.requests)[number] = structuredClone(body);
    this.requests.push(request);
    const { answerMs, hub } = this;
    if (answerMs === null) throw new Error('fetch failed');
    if (answerMs > 0) await new Promise<void>((done) => this.clock.after(answerMs, done));
    // Nobody hears an answer to a process that has ended.
    return hub === this.hub ? this.answer(request.artifacts) : new Promise(() => {});
  };
}

function nameByTitle({ span_id, title, app }: LabelingArtifact): InferredTask {
  return { label: title || app, evidence: `About ${title || app}`, span_ids: [span_id] };
}

function readLines(path: string): Record<string, unknown>[] {
  try {
    return readFileSync(path, 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  } catch {
    return [];
  }
}
