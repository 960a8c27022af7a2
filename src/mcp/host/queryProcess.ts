import { messageOf } from '@workmosaic/shared';
import type { Stop, UtilityProcess } from '../../platform/platform.ts';
import type { Timers } from '../../utils/timers.ts';
import { QUERY_TIME_LIMIT_SEC, type QueryRequest } from '../messages.ts';
import type { ToolReply } from '../tools/toolReply.ts';

const TOO_LONG = `the statement was stopped after ${QUERY_TIME_LIMIT_SEC} seconds. Narrow it, or bound its recursion.`;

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

  run(request: QueryRequest): void {
    this.#stopTimer = this.#timers.after(QUERY_TIME_LIMIT_SEC * 1000, () => this.#fail(TOO_LONG));
    try {
      this.#child ??= this.#start();
      this.#child.post(request);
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
    child.onExit(() => this.#child === child && this.#fail('the process that ran the statement ended.'));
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
