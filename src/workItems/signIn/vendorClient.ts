import type { Clock } from '../../utils/timers.ts';
import type { TokenStore } from './tokenStore.ts';

/** The time limit of one call to a vendor. */
export const MCP_CALL_TIMEOUT_MS = 30_000;

export interface SignInResult {
  /** The sign-in took the place of a token that the person once pasted, and can now delete at the vendor. */
  notice?: 'token_replaced';
}

/** What both kinds of client offer. A client is made for one sync or one connect, and closed after it. */
export interface VendorClient {
  /** Connects with the stored credential. Throws `ReconnectRequired` where only a new sign-in would help. */
  connect(): Promise<void>;
  connectInteractive(options?: { abandonMs?: number }): Promise<SignInResult>;
  close(): Promise<void>;
}

export interface VendorClientOptions {
  source: string;
  tokenStore: TokenStore;
  openExternal(url: string): Promise<void>;
  clock: Clock;
  timeoutMs?: number;
  fetch?: typeof fetch;
}
