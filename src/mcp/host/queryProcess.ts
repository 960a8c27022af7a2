import { messageOf } from '@workmosaic/shared';
import type { Stop, UtilityProcess } from '../../platform/platform.ts';
import type { Timers } from '../../utils/timers.ts';
import { QUERY_MEMORY_LIMIT_MB, QUERY_TIME_LIMIT_SEC, type QueryRequest } from '../messages.ts';
import type { ToolReply } from '../tools/toolReply.ts';

const TIME_LIMIT_MS = QUERY_TIME_LIMIT_SEC * 1000;
/**
 * The query process also ends itself, but this much later: the host should be first, since it can tell the client why.
 */
const GRACE_MS = 2000;
const TOO_LONG = `the statement was stopped after ${QUERY_TIME_LIMIT_SEC} seconds. Narrow it, or bound its recursion.`;
const ENDED = `the statement was stopped, because its process ended. That happens when it needs more than ${QUERY_MEMORY_LIMIT_MB} MB of memory: narrow it, or have it join, sort and return less.`;

/**
 * Runs one connection's SQL, a statement at a time, in a process of its own. Nothing but the end of its process stops
 * an endless statement: the engine offers no interruption, and a thread can't be ended inside it.
 */
export class QueryProcess {
  readonly #fork: () => UtilityProcess;
  readonly #timers: Timers;
  readonly #onReply: (reply: ToolReply) => void;
  #child: UtilityProcess | null = null;
  /** Set while a statement runs. */
  #stopTimer: Stop | null = null;

  constructor(fork: () => UtilityProcess, timers: Timers, onReply: (reply: ToolReply) => void) {
    this.#fork = fork;
    this.#timers = timers;
    this.#onReply = onReply;
  }

  run(request: Omit<QueryRequest, 'timeLimitMs'>): void {
    this.#stopTimer = this.#timers.after(TIME_LIMIT_MS, () => this.#fail(TOO_LONG));
    try {
      this.#child ??= this.#start();
      this.#child.post({ ...request, timeLimitMs: TIME_LIMIT_MS + GRACE_MS } satisfies QueryRequest);
    } catch (error) {
      this.#fail(messageOf(error));
    }
  }

  end(): void {
    const child = this.#child;
    this.#child = null;
    this.#stopTimer?.();
    this.#stopTimer = null;
    child?.kill();
  }

  #start(): UtilityProcess {
    const child = this.#fork();
    child.onMessage((reply) => this.#child === child && this.#answer(reply as ToolReply));
    child.onExit(() => this.#child === child && this.#fail(ENDED));
    return child;
  }

  #answer(reply: ToolReply): void {
    if (!this.#stopTimer) return;
    this.#stopTimer();
    this.#stopTimer = null;
    this.#onReply(reply);
  }

  #fail(why: string): void {
    this.#answer({ text: `SQL error: ${why}`, isError: true });
    this.end();
  }
}
