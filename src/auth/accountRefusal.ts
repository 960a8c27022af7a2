import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '@workmosaic/shared';

/** The person's No to the accounts that browser extensions bring. A file keeps it, or every start would ask again. */
export class AccountRefusal {
  readonly #path: string;
  #isGiven: boolean;

  constructor(userDataDir: string) {
    this.#path = join(userDataDir, 'extension-accounts-refused');
    this.#isGiven = existsSync(this.#path);
  }

  get isGiven(): boolean {
    return this.#isGiven;
  }

  set isGiven(isGiven: boolean) {
    if (isGiven === this.#isGiven) return;
    this.#isGiven = isGiven;
    try {
      if (isGiven) writeFileSync(this.#path, '');
      else rmSync(this.#path, { force: true });
    } catch (error) {
      console.warn('[AUTH] Refusal not kept:', messageOf(error));
    }
  }
}
