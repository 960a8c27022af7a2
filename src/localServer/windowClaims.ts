import { browserNamesMatch } from '@workmosaic/shared';
import type { Stop } from '../platform/platform.ts';
import type { Timers } from '../utils/timers.ts';
import type { ExtensionClients } from './extensionClients.ts';
import { SingleListener } from './singleListener.ts';

/** How long the extensions of a browser may take to say whose window is in front. */
export const CLAIM_TIMEOUT_MS = 2000;

interface PendingClaim {
  browser: string;
  settle(isCovered: boolean): void;
  stopTimer: Stop;
}

interface Needs {
  clients: ExtensionClients;
  clock: Timers & { now(): number };
  /** Tells the pages which browsers are connected and unclaimed. */
  notifyStatus(): void;
}

/**
 * Finds browsers with a profile that lacks the extension. When a browser comes to the front, its extensions are asked
 * to claim the window; if none does, the window's profile has no extension.
 */
export class WindowClaims {
  readonly pendingWindowClaims = new Map<string, PendingClaim>();
  /** By browser, the id of its newest claim. Only this one can mark the browser as unclaimed. */
  readonly activeClaimByBrowser = new Map<string, string>();
  readonly unclaimedBrowsers = new Set<string>();
  readonly onUnclaimed = new SingleListener<string>('unclaimed-browser');
  readonly #lastExtensionCountByBrowser = new Map<string, number>();
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Whether the browser's front window has the extension. Also false when a newer claim has replaced this one. */
  async requestWindowClaim(browser: string, windowTitle = ''): Promise<boolean> {
    const isConnected = this.#needs.clients.countFor(browser) > 0;
    // Safari has a single profile, so any extension in it covers every window.
    if (isSafari(browser)) return isConnected || this.#markUnclaimed(browser);
    if (/^devtools\b/i.test(windowTitle)) return true;
    return isConnected ? this.#askExtensions(browser) : this.#markUnclaimed(browser);
  }

  #askExtensions(browser: string): Promise<boolean> {
    const { clients, clock } = this.#needs;
    const claimId = `claim_${clock.now()}_${randomBase36(9)}`;
    const previousId = this.activeClaimByBrowser.get(browser);
    if (previousId) this.#end(previousId)?.settle(false);

    const outcome = new Promise<boolean>((settle) => {
      const stopTimer = clock.after(CLAIM_TIMEOUT_MS, () => {
        this.#end(claimId);
        settle(this.#markUnclaimed(browser));
      });
      this.pendingWindowClaims.set(claimId, { browser, settle, stopTimer });
    });
    this.activeClaimByBrowser.set(browser, claimId);
    clients.emitToSockets('window:claimFocus', { claimId, browser });
    clients.queueForPolling({ type: 'claimFocus', data: { claimId, browser } }, ({ extensionInfo }) =>
      browserNamesMatch(extensionInfo.browser, browser),
    );
    return outcome;
  }

  /** Ignores an answer that comes too late, or to a claim that was replaced by a newer one. */
  handleWindowClaimed(claimId: unknown): void {
    const claim = typeof claimId === 'string' ? this.#end(claimId) : null;
    if (!claim) return;
    if (this.unclaimedBrowsers.delete(claim.browser)) this.#needs.notifyStatus();
    claim.settle(true);
  }

  /** Older extensions send this for windows without a web page. It is ignored, and the claim times out by itself. */
  handleWindowClaimSkip(_claimId: unknown, _reason: unknown): void {}

  #end(claimId: string): PendingClaim | null {
    const claim = this.pendingWindowClaims.get(claimId);
    if (!claim) return null;
    claim.stopTimer();
    this.pendingWindowClaims.delete(claimId);
    this.activeClaimByBrowser.delete(claim.browser);
    return claim;
  }

  #markUnclaimed(browser: string): false {
    this.unclaimedBrowsers.add(browser);
    this.#needs.notifyStatus();
    this.onUnclaimed.tell(browser);
    return false;
  }

  /**
   * Called after each handshake. The browser stops being unclaimed only if more of its extensions are connected than
   * before, because one that reconnects says nothing about the profile without the extension.
   */
  checkAndClearUnclaimedOnNewConnection(browser: string): void {
    const count = this.#needs.clients.countFor(browser);
    const countBefore = this.#lastExtensionCountByBrowser.get(browser) ?? 0;
    this.#lastExtensionCountByBrowser.set(browser, count);
    if (!isSafari(browser) && count <= countBefore) return;
    for (const marked of this.unclaimedBrowsers) {
      if (browserNamesMatch(marked, browser)) this.unclaimedBrowsers.delete(marked);
    }
    this.#needs.notifyStatus();
  }

  getUnclaimedBrowsers(): string[] {
    return [...this.unclaimedBrowsers];
  }

  /** Ends every open claim without marking a browser as unclaimed. */
  stop(): void {
    for (const claimId of [...this.pendingWindowClaims.keys()]) this.#end(claimId)?.settle(false);
  }
}

const isSafari = (browser: string) => browser.toLowerCase().includes('safari');

const randomBase36 = (length: number) =>
  Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('');
