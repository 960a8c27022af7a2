import { setImmediate } from 'node:timers/promises';
import {
  dayKeysBetween,
  isRecord,
  messageOf,
  ONE_HOUR_MS,
  ONE_MINUTE_MS,
  shiftDateKey,
} from '@workmosaic/shared';
import type { AnswerOf } from '../bridge/channels.ts';
import type { StretchGroup } from '../bridge/storeRows.ts';
import type { InfJsonlLogger, TaskEventStore, UserContextStore } from '../stats/index.ts';
import type { RenamedRows, Sendable } from '../taskInference/index.ts';
import { callEdgeFunction, isAccountSwitch, type TokenHolder } from '../utils/callEdgeFunction.ts';
import { applyResponse, fingerprintOf, followTasks, type Plan, planPass } from './dayEdit.ts';
import { buildRequest } from './editRequest.ts';

/** How many days are grouped, today included. */
const BACKFILL_DAYS = 7;
const UNITS_PER_CALL = 60;
/** After so many failed calls a day is left alone until its stretches change. */
const MAX_ATTEMPTS = 3;
const MAX_FAILURES_PER_TICK = 2;
const RETRY_FAIL_MS = ONE_HOUR_MS;
const CALL_TIMEOUT_MS = 2 * ONE_MINUTE_MS;

export interface EditRunnerDeps {
  taskEventStore: Pick<
    TaskEventStore,
    'selectLocalDateRange' | 'countByLocalDate' | 'readDayEdit' | 'setDayEdit'
  >;
  authManager: TokenHolder;
  contextStore: Pick<UserContextStore, 'forLabeling'>;
  sendable: Pick<Sendable, 'ofDays'>;
  timezone(): string;
  today(): string;
  currentUserId(): string | null;
  logger: Pick<InfJsonlLogger, 'log'>;
  onChanged(userId: string, day: string): void;
  now: () => number;
  callEdgeFunctionFn?: typeof callEdgeFunction<unknown>;
}

interface DayOfUser {
  userId: string;
  localDate: string;
}

type DayOutcome = 'pass' | 'skip' | 'fail' | 'stop';

/** Sorts the stretches of the last days into named groups as they become final. Timeline rows stay as they are. */
export class EditRunner {
  readonly #deps: EditRunnerDeps;
  #inFlight = false;
  /** The person's renames since the last call began. */
  #renamed: Pick<RenamedRows, 'rows' | 'to'>[] = [];
  /** By person and day: the failed calls about one set of stretches, which `fp` identifies. */
  readonly #failures = new Map<string, { fp: string; attempts: number; until: number }>();

  constructor(deps: EditRunnerDeps) {
    this.#deps = deps;
  }

  /** Called whenever more rows are final. A call during a run is dropped, as the next run does what was left. */
  maybeRun(userId: string): Promise<AnswerOf<'edits:runNow'>> {
    return this.run(userId);
  }

  /** Makes at most one backend call for each day. Never rejects. */
  async run(userId: string, { days }: { days?: readonly string[] } = {}): Promise<AnswerOf<'edits:runNow'>> {
    if (!userId || this.#inFlight) return { ran: false, reason: 'busy' };
    this.#inFlight = true;
    const written: string[] = [];
    let failures = 0;
    try {
      const [tz, today] = [this.#deps.timezone(), this.#deps.today()];
      for (const localDate of days ?? this.#lastDays(userId, today)) {
        await setImmediate();
        const outcome = await this.#passDay({ userId, localDate }, tz).catch((error) => {
          this.#logError(localDate, { error: messageOf(error) });
          return 'skip';
        });
        if (outcome === 'pass') written.push(localDate);
        if (outcome === 'fail') failures += 1;
        if (outcome === 'stop' || failures >= MAX_FAILURES_PER_TICK) break;
      }
    } catch (error) {
      this.#logError(null, { error: messageOf(error) });
    }
    this.#inFlight = false;
    return { ran: true, passes: written.length, days: written };
  }

  /** Also the last day with work before today, which is long ago after a leave. */
  #lastDays(userId: string, today: string): string[] {
    const worked = [...this.#deps.taskEventStore.countByLocalDate({ userId, days: 2 }).data.keys()];
    const lastDays = dayKeysBetween(shiftDateKey(today, 1 - BACKFILL_DAYS), today);
    return [...new Set([worked.find((day) => day < today) ?? today, ...lastDays])].sort();
  }

  /** Called after the person renamed rows of a day. */
  followRename(userId: string, localDate: string, renamed: Pick<RenamedRows, 'rows' | 'to'>): void {
    const day = { userId, localDate };
    this.#renamed.push(renamed);
    // Those that can't be read now keep their names: the rows have theirs already.
    const groups = this.#deps.taskEventStore.readDayEdit(day).data?.groups ?? [];
    const next = followTasks(groups, this.#plan(day, groups).blockOf, renamed);
    if (JSON.stringify(next) !== JSON.stringify(groups)) this.#write(day, next, { renamed: true });
  }

  #plan({ userId, localDate }: DayOfUser, groups: readonly StretchGroup[]): Plan {
    const { taskEventStore, sendable } = this.#deps;
    const days = { fromDate: localDate, toDate: localDate };
    const { data: rows } = taskEventStore.selectLocalDateRange({ userId, ...days });
    return planPass({ rows, groups, sendable });
  }

  async #passDay(day: DayOfUser, tz: string): Promise<DayOutcome> {
    const groups = this.#groupsOf(day);
    const plan = this.#plan(day, groups);
    if (plan.blockOf.size === 0) return 'skip';
    if (plan.units.length > 0) {
      return this.#ask(day, tz, groups, { ...plan, units: plan.units.slice(0, UNITS_PER_CALL) });
    }
    // Also without any new stretch: earlier versions left a stretch its name when its task was renamed.
    const next = applyResponse({ ...plan, groups, out: null });
    if (JSON.stringify(next) === JSON.stringify(groups)) return 'skip';
    return this.#write(day, next, { n_units: 0, n_groups_before: groups.length });
  }

  async #ask(day: DayOfUser, tz: string, groups: StretchGroup[], plan: Plan): Promise<DayOutcome> {
    const {
      authManager,
      contextStore,
      currentUserId,
      now,
      callEdgeFunctionFn = callEdgeFunction,
    } = this.#deps;
    const { userId, localDate } = day;
    const [key, fp] = [`${userId}:${localDate}`, fingerprintOf(plan.units)];
    const failed = this.#failures.get(key)?.fp === fp ? this.#failures.get(key) : undefined;
    if (failed && (failed.attempts >= MAX_ATTEMPTS || failed.until > now())) return 'skip';
    if (currentUserId() !== userId) return this.#abandon();

    const context = contextStore.forLabeling(userId) ?? '';
    const body = buildRequest({ ...plan, groups, tz, date: localDate, context });
    let out: Record<string, unknown>;
    this.#renamed = [];
    try {
      const options = { body, timeoutMs: CALL_TIMEOUT_MS, expectedUserId: userId };
      const answer = await callEdgeFunctionFn(authManager, 'edit-day', options);
      // Stretches that an answer leaves out get groups of their own for good, so one without groups must not count.
      if (!isRecord(answer) || !Array.isArray(answer.groups)) throw new Error('The answer holds no groups');
      out = answer;
    } catch (error) {
      if (isAccountSwitch(error)) return this.#abandon();
      const attempts = (failed?.attempts ?? 0) + 1;
      this.#failures.set(key, { fp, attempts, until: now() + RETRY_FAIL_MS });
      this.#logError(localDate, { error: messageOf(error), attempts });
      return 'fail';
    }
    this.#failures.delete(key);
    // The person may have renamed a group or its tasks during the call. Groups are never removed, so as many are still
    // the same.
    const stored = this.#groupsOf(day);
    const { blockOf } = this.#plan(day, groups);
    const known = stored.length === groups.length ? stored : groups;
    const answered = applyResponse({ ...plan, blockOf, groups: known, out });
    const next = this.#renamed.reduce((last, renamed) => followTasks(last, blockOf, renamed), answered);
    const { tokens_in = 0, tokens_out = 0 } = out;
    return this.#write(day, next, {
      n_units: plan.units.length,
      n_groups_before: groups.length,
      tokens_in,
      tokens_out,
    });
  }

  #groupsOf(day: DayOfUser): StretchGroup[] {
    const { data, error } = this.#deps.taskEventStore.readDayEdit(day);
    if (error) throw new Error(error.message);
    return data?.groups ?? [];
  }

  #write(day: DayOfUser, groups: readonly StretchGroup[], counts: object): DayOutcome {
    const { taskEventStore, logger, onChanged } = this.#deps;
    const { success, error } = taskEventStore.setDayEdit({ ...day, groups });
    if (!success) {
      this.#logError(day.localDate, { error: error || 'write_failed' });
      return 'fail';
    }
    logger.log({ evt: 'edit_pass', day: day.localDate, n_groups_after: groups.length, ...counts });
    onChanged(day.userId, day.localDate);
    return 'pass';
  }

  #abandon(): DayOutcome {
    this.#deps.logger.log({ evt: 'edit_pass_abandoned', reason: 'user_changed' });
    return 'stop';
  }

  #logError(day: string | null, fields: { error: string; attempts?: number }): void {
    this.#deps.logger.log({ evt: 'edit_pass_error', day, ...fields });
  }
}
