import { isRecord, messageOf, ONE_MINUTE_MS, textOr } from '@workmosaic/shared';
import type { InfJsonlLogger } from '../../stats/index.ts';
import {
  callEdgeFunction,
  type EdgeCallError,
  isAccountSwitch,
  type TokenHolder,
} from '../../utils/callEdgeFunction.ts';

const DEFAULT_MAX_CALLS_PER_DAY = 150;
const ERROR_BACKOFF_BASE_MS = ONE_MINUTE_MS;
const ERROR_BACKOFF_MAX_MS = 15 * ONE_MINUTE_MS;
const CALL_TIMEOUT_MS = 3 * ONE_MINUTE_MS;
/** The HTTP status for a text that the backend will never be able to answer. */
const UNANSWERABLE = 422;

export interface DoneAnswer {
  /** As received from the backend: not checked yet. */
  entries: unknown[];
  model: string | null;
  prompt_version: string | null;
}

/** Null when there was no usable answer and the same text should be tried again later. */
export type DoneReply = DoneAnswer | { rejected: true } | null;

export interface DoneClientDeps {
  authManager: TokenHolder & { getCurrentUser(): { id: string } | null };
  logger: Pick<InfJsonlLogger, 'log'>;
  now: () => number;
  maxCallsPerDay?: number;
  callEdgeFunctionFn?: typeof callEdgeFunction<unknown>;
}

/** Calls the backend function `done-pass`, at most so often a day, and pauses after errors. Never rejects. */
export class DoneClient {
  readonly #deps: DoneClientDeps;
  #callsToday = 0;
  #consecutiveErrors = 0;
  #cooldownUntil = 0;

  constructor(deps: DoneClientDeps) {
    this.#deps = deps;
  }

  resetDailyCounter(): void {
    this.#callsToday = 0;
    this.#endErrors();
  }

  async invoke(input: string, userId: string): Promise<DoneReply> {
    const { authManager, logger, now, callEdgeFunctionFn = callEdgeFunction } = this.#deps;
    const reasonNotToCall = this.#reasonNotToCall(userId);
    if (reasonNotToCall) {
      logger.log(reasonNotToCall);
      return null;
    }
    this.#callsToday += 1;
    logger.log({ evt: 'done_call', input_chars: input.length, call_index_today: this.#callsToday });
    const startedAt = now();
    try {
      const options = { body: { input }, timeoutMs: CALL_TIMEOUT_MS, expectedUserId: userId };
      return this.#readAnswer(await callEdgeFunctionFn(authManager, 'done-pass', options), now() - startedAt);
    } catch (error) {
      return this.#noteFailure(error, now() - startedAt);
    }
  }

  /** The log record that says why no call may be made now, or null. */
  #reasonNotToCall(userId: string) {
    const { authManager, now, maxCallsPerDay: max = DEFAULT_MAX_CALLS_PER_DAY } = this.#deps;
    if (now() < this.#cooldownUntil) {
      const consecutive_errors = this.#consecutiveErrors;
      return { evt: 'done_cooldown', cooldown_until: this.#cooldownUntil, consecutive_errors };
    }
    if (this.#callsToday >= max) return { evt: 'done_cap_hit', count_today: this.#callsToday, max };
    const signedIn = authManager.getCurrentUser()?.id;
    if (signedIn === userId) return null;
    return { evt: 'done_skipped', reason: signedIn ? 'account_switch' : 'no_user_id' };
  }

  #readAnswer(body: unknown, latency_ms: number): DoneReply {
    const answer = isRecord(body) ? body : {};
    const entries = Array.isArray(answer.entries) ? answer.entries : null;
    this.#endErrors();
    this.#deps.logger.log({
      evt: 'done_response',
      latency_ms,
      n_entries: entries?.length ?? 0,
      tokens_in: answer.tokens_in ?? null,
      tokens_out: answer.tokens_out ?? null,
    });
    return (
      entries && {
        entries,
        model: textOr(answer.model, null),
        prompt_version: textOr(answer.prompt_version, null),
      }
    );
  }

  #noteFailure(failure: unknown, latency_ms: number): DoneReply {
    const { logger, now } = this.#deps;
    const error = messageOf(failure);
    if (isAccountSwitch(failure)) {
      logger.log({ evt: 'done_skipped', reason: 'account_switch' });
      return null;
    }
    // Only this text can't be answered: the backend works, so the other threads needn't wait.
    if ((failure as EdgeCallError | null)?.status === UNANSWERABLE) {
      this.#endErrors();
      logger.log({ evt: 'done_rejected', latency_ms, error });
      return { rejected: true };
    }
    const cooldown_ms = Math.min(ERROR_BACKOFF_BASE_MS * 2 ** this.#consecutiveErrors, ERROR_BACKOFF_MAX_MS);
    this.#consecutiveErrors += 1;
    this.#cooldownUntil = now() + cooldown_ms;
    logger.log({
      evt: 'done_error',
      latency_ms,
      error,
      consecutive_errors: this.#consecutiveErrors,
      cooldown_ms,
    });
    return null;
  }

  #endErrors(): void {
    this.#consecutiveErrors = 0;
    this.#cooldownUntil = 0;
  }
}
