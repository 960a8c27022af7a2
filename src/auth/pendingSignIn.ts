import type { SignInResult } from '../bridge/channels/auth.ts';
import type { Stop } from '../platform/platform.ts';

/**
 * A sign-in that the person completes in the browser. Its first result counts, and stops everything that was kept
 * running for it.
 */
export class PendingSignIn {
  readonly result: Promise<SignInResult>;
  isSettled = false;
  #answer!: (result: SignInResult) => void;
  #held: Stop[] = [];

  constructor() {
    this.result = new Promise((resolve) => {
      this.#answer = resolve;
    });
  }

  /** Calls `stop` as soon as there is a result, which may be at once. */
  hold(stop: Stop): void {
    if (this.isSettled) stop();
    else this.#held.push(stop);
  }

  resolve(result: SignInResult): void {
    if (this.isSettled) return;
    this.isSettled = true;
    for (const release of this.#held) release();
    this.#answer(result);
  }

  fail(code: string, error: string): void {
    this.resolve({ success: false, error, code });
  }

  cancel(reason: string): void {
    this.fail('OAUTH_CANCELLED', reason);
  }
}
