import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf, ONE_DAY_MS } from '@workmosaic/shared';
import { z } from 'zod';
import { replaceFileSync } from '../utils/atomicFile.ts';

/** Time further back than this counts as untracked, so that older pauses needn't be kept. */
const UNTRACKED_KEPT_MS = 7 * ONE_DAY_MS;

/** Epoch milliseconds. */
const Period = z.object({
  from: z.number(),
  /** JSON has no infinity: null while nobody knows the end. */
  to: z
    .number()
    .nullable()
    .transform((to) => to ?? Number.POSITIVE_INFINITY),
});
const Turn = z.object({
  userId: z.string(),
  from: z.number(),
  /** The oldest first. */
  untracked: z.array(Period).default([]),
});
type Turn = z.infer<typeof Turn>;

export interface AccountTurnsNeeds {
  userDataDir: string;
  currentUserId(): string | null;
  /**
   * Until when tracking is off for the signed-in person: infinity where no end is set, null while tracking is on, and
   * undefined while that isn't known.
   */
  untrackedUntil(): number | null | undefined;
  now(): number;
}

/**
 * Who used this computer when, and when they had tracking off. Transcripts, repositories and browsers know neither,
 * so only the time tells whose a prompt, a push or a visit is, and whether it may be read. A turn lasts until
 * somebody else signs in, and the first one reaches back for ever.
 */
export class AccountTurns {
  readonly #needs: AccountTurnsNeeds;
  readonly #path: string;
  readonly #startedAt: number;
  /** The oldest first. */
  readonly #turns: Turn[];
  #isSaved = true;

  constructor(needs: AccountTurnsNeeds) {
    this.#needs = needs;
    this.#path = join(needs.userDataDir, 'account-turns.json');
    this.#startedAt = needs.now();
    this.#turns = readTurns(this.#path);
    this.follow();
  }

  /** Call it in the moment of a sign-in or sign-out, and when tracking stops or goes on. */
  follow(): void {
    const [userId, now] = [this.#needs.currentUserId(), this.#needs.now()];
    // A clock that was set back must not give the present to the person before.
    for (const turn of this.#turns.filter(({ from }) => from > now)) {
      turn.from = now;
      this.#isSaved = false;
    }
    if (userId !== null && userId !== this.#turns.at(-1)?.userId) {
      const isFirst = this.#turns.length === 0;
      // Nobody was signed in before the first sign-in, so nothing has been tracked since the start.
      const untracked = isFirst && this.#startedAt < now ? [{ from: this.#startedAt, to: now }] : [];
      for (const turn of this.#turns) turn.untracked = [];
      this.#turns.push({ userId, from: isFirst ? 0 : now, untracked });
      this.#isSaved = false;
    }
    this.#followTracking(userId === null ? Number.POSITIVE_INFINITY : this.#needs.untrackedUntil(), now);
    if (!this.#isSaved) this.#save();
  }

  /** Since when the computer is with whoever signed in last; 0 when nobody else ever had it. */
  currentSince(): number {
    this.follow();
    return this.#turns.at(-1)?.from ?? 0;
  }

  userAt(instantMs: number): string | null {
    this.follow();
    return this.#turns.findLast(({ from }) => from <= instantMs)?.userId ?? null;
  }

  /** Whether the current person was at the computer, with tracking on, for all of the time, both ends included. */
  wasTracked(fromMs: number, toMs = fromMs): boolean {
    this.follow();
    const turn = this.#turns.at(-1);
    if (!turn || fromMs < Math.max(turn.from, this.#needs.now() - UNTRACKED_KEPT_MS)) return false;
    return !turn.untracked.some(({ from, to }) => from <= toMs && fromMs < to);
  }

  /** When the current person had tracking off before the program started, as far back as that is kept. */
  untrackedBeforeStart(): { from: number; to: number }[] {
    return (this.#turns.at(-1)?.untracked ?? [])
      .filter(({ from }) => from < this.#startedAt)
      .map(({ from, to }) => ({ from, to: Math.min(to, this.#startedAt) }));
  }

  #followTracking(until: number | null | undefined, now: number): void {
    const turn = this.#turns.at(-1);
    if (!turn || until === undefined) return;
    const open = turn.untracked.filter(({ to }) => to > now);
    if (until !== null && until > now) {
      if (open.at(-1)?.to === until) return;
      if (open.length > 0) open[open.length - 1].to = until;
      else turn.untracked.push({ from: now, to: until });
    } else if (open.length > 0) {
      for (const period of open) {
        period.to = now;
        // The clock was set back meanwhile, and nobody knows when this began.
        if (period.from > now) period.from = 0;
      }
    } else return;
    turn.untracked = turn.untracked.filter(({ from, to }) => from < to && to > now - UNTRACKED_KEPT_MS);
    this.#isSaved = false;
  }

  /** When the write fails, as on a full disk, the next call of a method tries again. */
  #save(): void {
    try {
      replaceFileSync(this.#path, JSON.stringify(this.#turns));
      this.#isSaved = true;
    } catch (error) {
      console.warn('[AccountTurns] write failed:', messageOf(error));
    }
  }
}

function readTurns(path: string): Turn[] {
  try {
    return z.array(Turn).parse(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return [];
  }
}
