import { cpSync, writeFileSync } from 'node:fs';
import { ONE_DAY_MS, ONE_MINUTE_MS, type Settings } from '@workmosaic/shared';
import fc from 'fast-check';
import { expect, it, vi } from 'vitest';
import type { BlockRow } from '../bridge/storeRows.ts';
import { MemoryBlockStore, MemoryTimelineStore } from '../commands/testing/memoryStores.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import type { SettingsBackend } from './accountRow.ts';
import type { DesktopSettingsManager } from './desktopSettingsManager.ts';
import {
  runningManager,
  signedInAs,
  testFolder,
  testManager,
  timersUntilKilled,
} from './testing/testManager.ts';

// Thousands of files are written here: the disk's own pace would take most of the time.
vi.mock('../utils/atomicFile.ts', () => ({
  replaceFile: async (path: string, content: string) => writeFileSync(path, content),
}));

const PEOPLE = ['person-a', 'person-b', 'person-c'] as const;
type Person = (typeof PEOPLE)[number];

type Answer = Awaited<ReturnType<SettingsBackend['rpc']>>;
type Outcome = 'answered' | 'refused' | 'lost';
type Step =
  | { do: 'signIn'; person: Person }
  | { do: 'signOut' }
  | { do: 'work' }
  | { do: 'restart' }
  | { do: 'answerAll' }
  | { do: 'answer'; which: number; outcome: Outcome }
  | { do: 'wait'; ms: number };

const step: fc.Arbitrary<Step> = fc.oneof(
  {
    weight: 3,
    arbitrary: fc.record({ do: fc.constant('signIn' as const), person: fc.constantFrom(...PEOPLE) }),
  },
  { weight: 4, arbitrary: fc.record({ do: fc.constant('work' as const) }) },
  { weight: 2, arbitrary: fc.record({ do: fc.constantFrom('signOut' as const, 'restart' as const) }) },
  { weight: 3, arbitrary: fc.record({ do: fc.constant('answerAll' as const) }) },
  {
    weight: 8,
    arbitrary: fc.record({
      do: fc.constant('answer' as const),
      which: fc.nat(5),
      outcome: fc.constantFrom<Outcome>('answered', 'answered', 'refused', 'lost'),
    }),
  },
  {
    weight: 2,
    arbitrary: fc.record({
      do: fc.constant('wait' as const),
      ms: fc.constantFrom(ONE_MINUTE_MS, ONE_DAY_MS),
    }),
  },
);
const steps = fc.array(fc.tuple(step, fc.option(fc.nat(25))), { minLength: 4, maxLength: 40 });

/** One computer that several people use, and a network whose every answer waits until the test lets it through. */
class SharedComputer {
  readonly rows = Object.fromEntries(
    PEOPLE.map((person, index) => [person, firstRow(person, index)]),
  ) as Record<Person, Partial<Settings>>;
  readonly blocks: [person: string, row: BlockRow][] = [];
  readonly timeline = new MemoryTimelineStore();
  readonly #clock = new JumpingClock(Date.parse('2026-03-10T08:00:00Z'));
  #folder = testFolder();
  /** The program catches what its windows throw, so their complaints are kept until the step is over. */
  readonly #complaints: unknown[] = [];
  #waiting: ((outcome: Outcome) => void)[] = [];
  #person: Person | null = null;
  #edits = 0;
  /** What each person blocked, once it was on the disk: no network and no kill may take it back. */
  readonly #stored: [Person, string][] = [];
  #manager!: DesktopSettingsManager;
  #life = 0;

  async start(): Promise<void> {
    this.#life += 1;
    const [life, folder] = [this.#life, this.#folder];
    this.#waiting = [];
    // The disk as the kill left it: what the process before still writes reaches nobody.
    this.#folder = testFolder();
    cpSync(folder, this.#folder, { recursive: true });
    const { manager, services } = testManager({
      folder: this.#folder,
      now: this.#clock.now,
      timers: timersUntilKilled(this.#clock, () => life !== this.#life),
      hostTimezone: () => 'Europe/Berlin',
      getBackend: () => this.#backend(life),
    });
    this.#manager = manager;
    await manager.initialize();
    services.authManager = {
      ensureValidToken: () => this.#call(life, () => this.#person !== null, false),
      getSession: () => this.#person && { user: { id: this.#person } },
    };
    services.blockStore = new LabelledBlockStore(this.blocks);
    services.taskEventStore = this.timeline;
    const see = (shown: unknown) => {
      try {
        if (life === this.#life) this.#expectOnly(this.#person, shown);
      } catch (complaint) {
        this.#complaints.push(complaint);
      }
    };
    services.localServer = {
      isRunning: true,
      connectedClients: { size: 1 },
      _notifyWindowsOfSettings: see,
      broadcastSettingsChange: (_except, changes) => see(changes ?? manager.getSettings()),
    };
    if (this.#person) void manager.account.pullFromSupabase();
    await this.#rest();
    if (this.#person) this.#announce(this.#person);
  }

  /** `turns` cuts the step short: the next one comes while files are written and answers are worked on. */
  async take(step: Step, turns: number | null = null): Promise<void> {
    if (step.do === 'signIn') {
      this.#person = step.person;
      this.#announce(step.person);
    } else if (step.do === 'signOut') this.#person = null;
    else if (step.do === 'work') this.#work();
    else if (step.do === 'restart') await this.start();
    else if (step.do === 'answerAll') for (const answer of this.#waiting.splice(0)) answer('answered');
    else if (step.do === 'wait') await this.#clock.advanceTo(this.#clock.now() + step.ms);
    else this.#waiting.splice(step.which % Math.max(1, this.#waiting.length), 1)[0]?.(step.outcome);
    if (turns === null) await this.#rest();
    else for (let turn = 0; turn < turns; turn += 1) await undefined;
    this.#expectOnly(this.#person, this.#manager.getSettings());
    expect(this.#complaints).toEqual([]);
  }

  /** Lets every answer through until nothing more is asked. */
  async quieten(): Promise<void> {
    do await this.take({ do: 'answerAll' });
    while (this.#waiting.length > 0);
  }

  get settings(): Settings {
    return this.#manager.getSettings();
  }

  expectEverybodysOwn(): void {
    for (const [index, person] of PEOPLE.entries()) {
      const row = this.rows[person];
      this.#expectOnly(person, row);
      // What was there at first stays: nobody's defaults ever took its place.
      const { static_block_list, user_allowed_apps, streak, onboarding_completed } = firstRow(person, index);
      expect(row.onboarding_completed).toBe(onboarding_completed);
      expect(row.static_block_list).toEqual(expect.arrayContaining(static_block_list!));
      expect(row.user_allowed_apps).toEqual(expect.arrayContaining(user_allowed_apps!));
      expect(row.streak).toBeGreaterThanOrEqual(streak!);
    }
    for (const [person, row] of this.blocks) expect(row.page_title).toBe(`${person} reads`);
    for (const row of this.timeline.rows) expect(row.title).toBe(`${row.user_id} writes`);
  }

  expectNothingUndone(): void {
    for (const person of PEOPLE) {
      const sites = this.#stored.filter(([owner]) => owner === person).map(([, site]) => site);
      expect(this.rows[person].static_block_list).toEqual(expect.arrayContaining(sites));
    }
  }

  #announce(person: Person): void {
    if (this.#manager.account.needsTransition(person)) void this.#manager.account.transitionToUser(person);
  }

  /** What the person in front of the computer does, marked with who did it. */
  #work(): void {
    const [manager, person, life] = [this.#manager, this.#person, this.#life];
    if (!person) return;
    this.#edits += 1;
    const site = `${person}-${this.#edits}.example`;
    void manager.lists.addToStaticBlockList(site);
    if (manager.getStaticBlockList().includes(site)) {
      void manager.persistChanges().then(() => life === this.#life && this.#stored.push([person, site]));
    }
    void manager.lists.addToNoScanList(`${person} app ${this.#edits}`);
    void manager
      .getCommandRouter()
      .dispatch({ type: 'BLOCK_FIRED', source: 'test', page_title: `${person} reads` });
    void manager.getCommandRouter().dispatch({ type: 'DAY_ROLLOVER' });
    const row = { id: `${this.#edits}`, title: `${person} writes`, user_id: person };
    void manager
      .getCommandRouter()
      .dispatch({ type: 'TASK_TIMELINE_SYNC', userId: person, freeze: [row as never], tail: [] });
  }

  #expectOnly(person: string | null, shown: unknown): void {
    // Signed out, the computer still holds the settings of who left.
    if (person === null) return;
    const { last_user_id: _, streak = 0, ...settings } = shown as Partial<Settings>;
    const text = JSON.stringify(settings);
    expect(PEOPLE.filter((other) => other !== person && text.includes(other))).toEqual([]);
    if (streak >= 1000) expect(PEOPLE[Math.floor(streak / 1000) - 1]).toBe(person);
  }

  #backend(life: number): SettingsBackend {
    // The row is that of the session, whatever the request says.
    const run = (person: Person, procedure: string, { p_data }: Record<string, unknown>): unknown => {
      if (procedure === 'get_or_create_app_settings') return structuredClone(this.rows[person]);
      this.#expectOnly(person, p_data);
      Object.assign(this.rows[person], structuredClone(p_data));
      return null;
    };
    return {
      rpc: (procedure, args) => {
        const person = this.#person;
        const failure = { data: null, error: { message: 'no connection' } };
        const answer = () => (person ? { data: run(person, procedure, args), error: null } : failure);
        return this.#call<Answer>(life, answer, failure);
      },
    };
  }

  #call<T>(life: number, run: () => T, failure: T): Promise<T> {
    return new Promise((resolve) => {
      if (life !== this.#life) return;
      this.#waiting.push((outcome) => {
        if (outcome === 'refused') return resolve(failure);
        const answer = run();
        resolve(outcome === 'lost' ? failure : answer);
      });
    });
  }

  #rest(): Promise<void> {
    return this.#clock.advanceTo(this.#clock.now());
  }
}

/** Notes in whose file each block landed. */
class LabelledBlockStore extends MemoryBlockStore {
  readonly #log: [string, BlockRow][];
  #person = '';

  constructor(log: [string, BlockRow][]) {
    super();
    this.#log = log;
  }

  override ensureUser(userId: string): boolean {
    this.#person = userId;
    return super.ensureUser(userId);
  }

  override insertBlock(row: BlockRow) {
    this.#log.push([this.#person, row]);
    return super.insertBlock(row);
  }
}

const firstRow = (person: Person, index: number): Partial<Settings> => ({
  static_block_list: [`${person}.example`],
  user_allowed_apps: [`${person} app`],
  organization_name: `${person} & co`,
  streak: (index + 1) * 1000,
  // The last one has yet to go through the first steps, whoever did so on this computer.
  onboarding_completed: index < 2,
  timezone: 'UTC',
});

it('never shows or gives anything of one person to another, whatever the network does', async () => {
  await fc.assert(
    fc.asyncProperty(steps, async (taken) => {
      const computer = new SharedComputer();
      await computer.start();
      for (const [step, turns] of taken) await computer.take(step, turns);
      await computer.quieten();
      computer.expectEverybodysOwn();
      // Whoever is signed in already may hold edits that were never sent: another one comes first.
      await computer.take({ do: 'signIn', person: PEOPLE[0] });
      for (const person of [PEOPLE[1], PEOPLE[2], PEOPLE[0]]) {
        await computer.take({ do: 'signIn', person });
        await computer.quieten();
        const { static_block_list, organization_name, onboarding_completed } = computer.rows[person];
        expect(computer.settings).toMatchObject({
          last_user_id: person,
          static_block_list,
          organization_name,
          onboarding_completed,
        });
      }
      computer.expectEverybodysOwn();
      computer.expectNothingUndone();
    }),
    { numRuns: 60 },
  );
}, 600_000);

/** A device that was used by `owner`, where `userId` is signed in now; `row` is what the backend answers. */
async function deviceOf(owner: string | null, userId: string, row: Partial<Settings> | null) {
  const clock = new JumpingClock(Date.parse('2026-03-10T08:00:00Z'));
  const sent: unknown[] = [];
  const backend = { row: row && { ...row } };
  const { manager, services, reached } = await runningManager({
    userId,
    now: clock.now,
    timers: clock,
    hostTimezone: () => 'Europe/Berlin',
    getBackend: () => ({
      rpc: async (procedure, { p_data }) => {
        if (procedure === 'merge_app_settings') {
          sent.push(p_data);
          if (backend.row) Object.assign(backend.row, p_data);
        }
        const error = backend.row ? null : { message: 'no connection' };
        return { data: backend.row, error };
      },
    }),
  });
  Object.assign(manager.settings, { last_user_id: owner, onboarding_completed: true, streak: 7 });
  const windowSaw = () =>
    Object.assign({}, ...reached.filter(([who]) => who === 'window').map(([, seen]) => seen));
  return { manager, services, clock, sent, backend, windowSaw };
}

it('tells the account at start that this device went through the first steps, but no other account', async () => {
  const row = { onboarding_completed: false, streak: 1, timezone: 'UTC' };
  const same = await deviceOf('ann', 'ann', row);
  expect(await same.manager.account.pullFromSupabase()).toBe(true);
  expect(same.manager.settings).toMatchObject({ onboarding_completed: true, streak: 1 });
  await same.clock.advanceTo(same.clock.now());
  expect(same.sent).toEqual([{ onboarding_completed: true }, { timezone: 'Europe/Berlin' }]);

  const other = await deviceOf('ben', 'ann', row);
  expect(await other.manager.account.pullFromSupabase()).toBe(false);
  await other.manager.account.transitionToUser('ann');
  expect(other.manager.settings).toMatchObject({ onboarding_completed: false, last_user_id: 'ann' });
  await other.clock.advanceTo(other.clock.now());
  expect(other.sent).toEqual([{ timezone: 'Europe/Berlin' }]);
});

it('keeps the break and the unblocks of a device that pulls the account', async () => {
  const row = { current_break: null, blocks_left: 0, streak: 1 };
  const { manager, services } = await deviceOf('ann', 'ann', row);
  services.blockStore!.ensureUser('ann');
  await manager.startBreak(30);
  expect(await manager.account.pullFromSupabase()).toBe(true);
  expect([manager.isOnBreak(), manager.settings]).toMatchObject([true, { blocks_left: 5, streak: 1 }]);
});

it('tries a switch that failed again within a minute, and until then sends nothing of what it keeps', async () => {
  const { manager, clock, sent, backend, windowSaw } = await deviceOf('ben', 'ann', null);
  manager.settings.notifications_permission_confirmed = true;
  await manager.account.transitionToUser('ann');
  expect(manager.account.needsTransition('ann')).toBe(true);
  expect(manager.getCommandRouter().isTransitionPending).toBe(false);
  expect(windowSaw()).toMatchObject({ streak: 0, notifications_permission_confirmed: false });
  await manager.getCommandRouter().dispatch({ type: 'DAY_ROLLOVER' });
  await manager.lists.addToStaticBlockList('news.example');
  expect(sent).toEqual([]);

  backend.row = { streak: 3, static_block_list: ['chess.example'], timezone: 'Europe/Berlin' };
  await clock.advanceTo(clock.now() + ONE_MINUTE_MS);
  await manager.account.whenTransitionSettled();
  expect(manager.account.needsTransition('ann')).toBe(false);
  const static_block_list = ['chess.example', 'news.example'];
  expect(windowSaw()).toMatchObject({ streak: 3, static_block_list });
  expect(sent).toEqual([{ static_block_list }]);
});

it('tries a row again that could not be applied, and switches to the next account all the same', async () => {
  const { manager, services, clock } = await deviceOf('ann', 'ann', { streak: 3, timezone: 'Europe/Berlin' });
  const failing = vi.spyOn(manager.lists, 'reconcileNoScanFromSync');
  const failOnce = () =>
    failing.mockImplementationOnce(() => {
      throw new Error('unexpected');
    });
  failOnce();
  expect(await manager.account.pullFromSupabase()).toBe(false);
  manager.settings.streak = 7;
  await clock.advanceTo(clock.now() + ONE_MINUTE_MS);
  expect(manager.settings.streak).toBe(3);

  for (const userId of ['ben', 'cleo']) {
    services.authManager = signedInAs(userId);
    const switched = manager.account.transitionToUser(userId);
    if (userId === 'ben') failOnce();
    await switched;
    expect(manager.account.needsTransition(userId)).toBe(userId === 'ben');
  }
  expect(manager.settings).toMatchObject({ last_user_id: 'cleo', streak: 3 });
  expect(manager.getCommandRouter().isTransitionPending).toBe(false);
});

it('ends a switch only with the settings there, also when the computer wakes meanwhile', async () => {
  const { manager, services } = await deviceOf('ben', 'ann', {});
  const [reset, clear] = [vi.fn(), vi.fn()];
  Object.assign(services, { taskInference: { reset }, statsCache: { clear } });
  const switched = manager.account.transitionToUser('ann');
  // Until then, nothing of the person before is shown or goes on.
  expect(manager.getCommandRouter().isTransitionPending).toBe(true);
  for (const forget of [reset, clear]) expect(forget).toHaveBeenCalledOnce();
  void manager.account.retryFailed();
  await switched;
  expect(manager.getCommandRouter().isTransitionPending).toBe(false);
});

it('lets the person go on without the account’s settings when these take too long', async () => {
  const { manager, services, clock } = await deviceOf('ben', 'ann', {});
  services.authManager = { ...signedInAs('ann'), ensureValidToken: () => new Promise(() => {}) };
  const switched = manager.account.transitionToUser('ann');
  await clock.advanceTo(clock.now() + 15_000);
  await switched;
  expect(manager.getCommandRouter().isTransitionPending).toBe(false);
});

it('resets the streak of the account too, and keeps nobody waiting for it', async () => {
  const { manager, services, clock, sent } = await deviceOf('ann', 'ann', {});
  await manager.changeBeforeEnd({ streak: 0, last_seen_version: '2.0.0' }, 2000);
  expect(sent).toEqual([{ streak: 0 }]);
  services.authManager = { ...signedInAs('ann'), ensureValidToken: () => new Promise(() => {}) };
  const waiting = manager.changeBeforeEnd({ streak: 1 }, 2000);
  await clock.advanceTo(clock.now() + 2000);
  await waiting;
});

it('keeps this computer’s zone when the row comes late, with the zone of another one', async () => {
  const clock = new JumpingClock(Date.parse('2026-03-10T08:00:00Z'));
  let arrive = () => {};
  const arrived = new Promise<void>((resolve) => (arrive = resolve));
  const { manager } = await runningManager({
    now: clock.now,
    timers: clock,
    hostTimezone: () => 'Europe/Berlin',
    getBackend: () => ({
      rpc: async (procedure) => {
        if (procedure === 'merge_app_settings') return { data: null, error: null };
        await arrived;
        return { data: { timezone: 'Asia/Tokyo', streak: 3 }, error: null };
      },
    }),
  });
  const pulled = manager.account.pullFromSupabase();
  await clock.advanceTo(clock.now() + 2000);
  expect(await pulled).toBe(false);
  arrive();
  await manager.account.whenTransitionSettled();
  expect(manager.settings).toMatchObject({ timezone: 'Europe/Berlin', streak: 3 });
});
