import { isRecord, messageOf, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { InfJsonlLogger } from '../../stats/index.ts';
import { callEdgeFunction, isAccountSwitch, type TokenHolder } from '../../utils/callEdgeFunction.ts';
import type { Ticket } from '../ticket.ts';
import type { GroupRequest } from './groupSoloRows.ts';

const DEFAULT_MAX_CALLS_PER_DAY = 100;
const LINK_CALL_TIMEOUT_MS = 120_000;
const ERROR_BACKOFF_BASE_MS = ONE_MINUTE_MS;
const ERROR_BACKOFF_MAX_MS = 15 * ONE_MINUTE_MS;

/** The only fields of an item that a link call sends. */
export type RequestItem = Pick<Ticket, 'ref' | 'key' | 'title' | 'status' | 'digest'>;

export interface LinkRequest {
  groups: readonly GroupRequest[];
  items: readonly RequestItem[];
}

export interface AnsweredLink {
  group_id: string;
  /** Null when the session belongs to none of the items. */
  ref: string | null;
}

export interface LinkClientOptions {
  authManager: TokenHolder & { getCurrentUser(): { id: string } | null };
  logger: Pick<InfJsonlLogger, 'log'>;
  now: () => number;
  maxCallsPerDay?: number;
  callEdgeFunctionFn?: typeof callEdgeFunction;
}

/**
 * Makes the backend's link calls, with a daily cap and a back-off after failures. A call never throws: null means that
 * nothing was judged, and the same sessions come up again later. Only counts are logged.
 */
export class LinkClient {
  readonly #options: Required<LinkClientOptions>;
  #day = '';
  #callsToday = 0;
  #consecutiveErrors = 0;
  #cooldownUntil = 0;

  constructor(options: LinkClientOptions) {
    this.#options = {
      maxCallsPerDay: DEFAULT_MAX_CALLS_PER_DAY,
      callEdgeFunctionFn: callEdgeFunction,
      ...options,
    };
  }

  async invoke({ groups, items }: LinkRequest): Promise<{ links: AnsweredLink[] } | null> {
    const { authManager, logger, now, callEdgeFunctionFn } = this.#options;
    const startedAt = now();
    this.#resetCountOnNewDay(startedAt);
    const userId = authManager.getCurrentUser()?.id;
    const reasonNotToCall = this.#reasonNotToCall(
      startedAt,
      userId,
      groups.length === 0 || items.length === 0,
    );
    if (reasonNotToCall) {
      logger.log(reasonNotToCall);
      return null;
    }

    this.#callsToday++;
    logger.log({
      evt: 'link_call',
      n_groups: groups.length,
      n_items: items.length,
      call_index_today: this.#callsToday,
    });
    try {
      const answer = await callEdgeFunctionFn<Record<string, unknown> | null>(
        authManager,
        'link-work-items',
        {
          body: { user_id: userId, groups, items },
          timeoutMs: LINK_CALL_TIMEOUT_MS,
          expectedUserId: userId,
        },
      );
      return answer && { links: this.#takeAnswer(answer, startedAt) };
    } catch (error) {
      // A change of account is no failure of the backend, and must not delay the next person's sessions.
      if (!isAccountSwitch(error)) this.#backOff(error, startedAt);
      return null;
    }
  }

  #resetCountOnNewDay(nowMs: number): void {
    const day = new Date(nowMs).toDateString();
    if (day !== this.#day) this.#callsToday = 0;
    this.#day = day;
  }

  /** The log record that says why no call may go out now; null when one may. */
  #reasonNotToCall(nowMs: number, userId: string | undefined, isEmpty: boolean) {
    const max = this.#options.maxCallsPerDay;
    if (nowMs < this.#cooldownUntil) {
      return {
        evt: 'link_cooldown',
        cooldown_until: this.#cooldownUntil,
        consecutive_errors: this.#consecutiveErrors,
      };
    }
    if (this.#callsToday >= max) return { evt: 'link_cap_hit', count_today: this.#callsToday, max };
    if (!userId) return { evt: 'link_skipped', reason: 'no_user_id' };
    return isEmpty ? { evt: 'link_skipped', reason: 'empty_request' } : null;
  }

  #takeAnswer(answer: Record<string, unknown>, startedAt: number): AnsweredLink[] {
    const links = Array.isArray(answer.links) ? answer.links.filter(isAnsweredLink) : [];
    this.#consecutiveErrors = 0;
    this.#cooldownUntil = 0;
    this.#options.logger.log({
      evt: 'link_response',
      latency_ms: this.#options.now() - startedAt,
      n_links: links.length,
      n_linked: links.filter(({ ref }) => ref).length,
      tokens_in: answer.tokens_in ?? null,
      tokens_out: answer.tokens_out ?? null,
      tokens_cached: answer.tokens_cached ?? null,
    });
    return links;
  }

  #backOff(error: unknown, startedAt: number): void {
    const failedAt = this.#options.now();
    const cooldownMs = Math.min(ERROR_BACKOFF_BASE_MS * 2 ** this.#consecutiveErrors, ERROR_BACKOFF_MAX_MS);
    this.#consecutiveErrors++;
    this.#cooldownUntil = failedAt + cooldownMs;
    this.#options.logger.log({
      evt: 'link_error',
      latency_ms: failedAt - startedAt,
      error: messageOf(error),
      consecutive_errors: this.#consecutiveErrors,
      cooldown_ms: cooldownMs,
    });
  }
}

function isAnsweredLink(entry: unknown): entry is AnsweredLink {
  return (
    isRecord(entry) &&
    typeof entry.group_id === 'string' &&
    (entry.ref === null || typeof entry.ref === 'string')
  );
}
