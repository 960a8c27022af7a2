import type { InfJsonlLogger, TaskEventStore } from '../../stats/index.ts';
import type { MayLeave } from '../../taskInference/index.ts';
import type { DoneClient, DoneReply } from './doneClient.ts';
import { type DayOfUser, type DoneRun, insertRun, threadsWithRun } from './doneTables.ts';
import { type Claim, isPushId, type Push, pushReruns } from './pushes.ts';
import { buildThreadDays, type DayInputs, renderThreadDay, type ThreadDay } from './threadDays.ts';
import { validateEntries } from './validateEntries.ts';

/** So often a text may be rejected before its thread gets an empty list. */
const GIVE_UP_AFTER = 3;

export interface DayPassDeps {
  store: Pick<TaskEventStore, 'withHandle'>;
  client: Pick<DoneClient, 'invoke'>;
  currentUserId(): string | null;
  mayLeave: Pick<MayLeave, 'version'>;
  logger: Pick<InfJsonlLogger, 'log'>;
  now: () => number;
}

type Answer = Claim & { threadDay: ThreadDay; run: DoneRun };

/** Asks about the threads of a final day, one after the other, and writes their entries. */
export class DayPass {
  readonly #deps: DayPassDeps;
  /** By person, day and thread, in this process. */
  readonly #rejections = new Map<string, number>();

  constructor(deps: DayPassDeps) {
    this.#deps = deps;
  }

  /** Answers whether every thread of the day now has its run. */
  async run(userId: string, inputs: DayInputs): Promise<boolean> {
    const { store, currentUserId, mayLeave, logger } = this.#deps;
    const { version } = mayLeave;
    // Each call takes its time, and what was gathered for the next may no longer be sent by then.
    const mayAsk = () => currentUserId() === userId && mayLeave.version === version;
    const of = { userId, day: inputs.day };
    const known = store.withHandle((db) => threadsWithRun(db, of));
    if (!known.success) return false;
    const { threadDays, pushes } = await buildThreadDays(inputs);
    const pending = threadDays.filter(({ thread }) => !known.data.has(thread));

    let written = 0;
    let isAgentMissing = false;
    // Which thread a push is of shows only once every agent's thread has answered.
    const held: Answer[] = [];
    for (const threadDay of pending) {
      if (!mayAsk()) return false;
      const answer = await this.#ask(of, threadDay, pushes);
      if (!answer) isAgentMissing ||= threadDay.agent;
      else if (answer.cited.size > 0) held.push(answer);
      else if (this.#write(of, answer.run)) written += 1;
    }
    const { settled, reruns } = isAgentMissing
      ? { settled: [], reruns: 0 }
      : await this.#settle(of, held, pushes, mayAsk);
    for (const run of settled) if (this.#write(of, run)) written += 1;

    const complete = written === pending.length;
    logger.log({
      evt: 'done_day',
      local_date: of.day,
      thread_days: threadDays.length,
      asked: pending.length,
      reruns,
      written,
      held_back: held.length - settled.length,
      complete,
    });
    return complete;
  }

  /** A thread that lost a push is asked again without it. All are settled or none, so that every claimant is seen. */
  async #settle(of: DayOfUser, held: readonly Answer[], pushes: readonly Push[], mayAsk: () => boolean) {
    const keptPushes = pushReruns(held, pushes);
    const settled: DoneRun[] = [];
    let reruns = 0;
    for (const first of held) {
      const kept = keptPushes.get(first.thread);
      if (kept && !mayAsk()) return { settled: [], reruns };
      if (kept) reruns += 1;
      const answer = kept ? await this.#ask(of, first.threadDay, pushes, kept) : first;
      if (!answer) return { settled: [], reruns };
      settled.push(answer.run);
    }
    return { settled, reruns };
  }

  async #ask(
    of: DayOfUser,
    threadDay: ThreadDay,
    pushes: readonly Push[],
    keptPushes?: ReadonlySet<string>,
  ): Promise<Answer | null> {
    const { thread, label, prompts } = threadDay;
    const { text: input, evidence } = renderThreadDay(threadDay, pushes, keptPushes);
    const reply = this.#unlessRejected(of, thread, await this.#deps.client.invoke(input, of.userId));
    if (!reply) return null;
    const { kept, dropped } = validateEntries(reply.entries, evidence);
    if (dropped.length > 0) this.#deps.logger.log({ evt: 'done_entries_dropped', count: dropped.length });
    const entries = kept.map((entry) => ({
      ...entry,
      evidence: entry.evidence.map((id) => evidence.get(id)!),
    }));
    const run = { thread, label, input, entries, model: reply.model, promptVersion: reply.prompt_version };
    const cited = new Set(kept.flatMap((entry) => entry.evidence).filter(isPushId));
    return { thread, prompts, cited, threadDay, run };
  }

  /** A rejection is no answer, until it has come so often that it stands for an empty one. */
  #unlessRejected({ userId, day }: DayOfUser, thread: string, reply: DoneReply) {
    if (!reply || !('rejected' in reply)) return reply;
    const key = [userId, day, thread].join('\0');
    const attempts = (this.#rejections.get(key) ?? 0) + 1;
    this.#rejections.set(key, attempts);
    if (attempts < GIVE_UP_AFTER) return null;
    this.#deps.logger.log({ evt: 'done_given_up', local_date: day, attempts });
    return { entries: [], model: null, prompt_version: null };
  }

  #write(of: DayOfUser, run: DoneRun): boolean {
    const { store, logger, now } = this.#deps;
    const { success, error } = store.withHandle((db) => insertRun(db, of, run, now()));
    if (!success) logger.log({ evt: 'done_write_error', local_date: of.day, error });
    return success;
  }
}
