import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import { z } from 'zod';
import { replaceFileSync } from '../utils/atomicFile.ts';

const Turns = z.array(z.object({ userId: z.string(), from: z.number() }));

export interface AccountTurnsNeeds {
  userDataDir: string;
  currentUserId(): string | null;
  now(): number;
}

/**
 * Who used this computer when. Transcripts, repositories and browsers know no account, so only the time tells whose a
 * prompt, a push or a visit is. A turn lasts until somebody else signs in, and the first one reaches back for ever.
 */
export class AccountTurns {
  readonly #needs: AccountTurnsNeeds;
  readonly #path: string;
  /** The oldest first. */
  readonly #turns: z.infer<typeof Turns>;
  #isSaved = true;

  constructor(needs: AccountTurnsNeeds) {
    this.#needs = needs;
    this.#path = join(needs.userDataDir, 'account-turns.json');
    this.#turns = readTurns(this.#path);
    this.follow();
  }

  /** Call it in the moment of a sign-in. */
  follow(): void {
    const [userId, now] = [this.#needs.currentUserId(), this.#needs.now()];
    // A clock that was set back must not give the present to the person before.
    for (const turn of this.#turns.filter(({ from }) => from > now)) {
      turn.from = now;
      this.#isSaved = false;
    }
    if (userId !== null && userId !== this.#turns.at(-1)?.userId) {
      this.#turns.push({ userId, from: this.#turns.length === 0 ? 0 : now });
      this.#isSaved = false;
    }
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

  /** What a full disk refuses is written at the next question. */
  #save(): void {
    try {
      replaceFileSync(this.#path, JSON.stringify(this.#turns));
      this.#isSaved = true;
    } catch (error) {
      console.warn('[AccountTurns] write failed:', messageOf(error));
    }
  }
}

function readTurns(path: string): z.infer<typeof Turns> {
  try {
    return Turns.parse(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return [];
  }
}
