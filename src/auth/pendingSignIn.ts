import type { SignInResult } from '../bridge/channels/auth.ts';
import type { Stop } from '../platform/platform.ts';

/** A sign-in that is out in the browser. The first settling counts and releases everything it held. */
export class PendingSignIn {
  readonly result: Promise<SignInResult>;
  isSettled = false;
  private answer!: (result: SignInResult) => void;
  private held: Stop[] = [];

  constructor() {
    this.result = new Promise((resolve) => {
      this.answer = resolve;
    });
  }

  /** Releases `stop` at the settling, at once when that has been. */
  hold(stop: Stop): void {
    if (this.isSettled) stop();
    else this.held.push(stop);
  }

  resolve(result: SignInResult): void {
    if (this.isSettled) return;
    this.isSettled = true;
    for (const release of this.held) release();
    this.answer(result);
  }

  fail(code: string, error: string): void {
    this.resolve({ success: false, error, code });
  }

  cancel(reason: string): void {
    this.fail('OAUTH_CANCELLED', reason);
  }
}
