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
 * Finds browsers with a profile that lacks the extension: when a browser comes to the front, the extension whose
 * profile owns the window answers, or nobody does.
 */
export class WindowClaims {
  readonly pendingWindowClaims = new Map<string, PendingClaim>();
  /** The newest question about each browser; only this one can mark it. */
  readonly activeClaimByBrowser = new Map<string, string>();
  readonly unclaimedBrowsers = new Set<string>();
  readonly onUnclaimed = new SingleListener<string>('unclaimed-browser');
  private readonly lastExtensionCountByBrowser = new Map<string, number>();
  private readonly needs: Needs;

  constructor(needs: Needs) {
    this.needs = needs;
  }

  /** Whether the browser's window in front has the extension. False also when a newer question replaced this one. */
  async requestWindowClaim(browser: string, windowTitle = ''): Promise<boolean> {
    const isConnected = this.needs.clients.countFor(browser) > 0;
    // Safari has a single profile, so any extension in it covers every window.
    if (isSafari(browser)) return isConnected || this.markUnclaimed(browser);
    if (/^devtools\b/i.test(windowTitle)) return true;
    return isConnected ? this.askExtensions(browser) : this.markUnclaimed(browser);
  }

  private askExtensions(browser: string): Promise<boolean> {
    const { clients, clock } = this.needs;
    const claimId = `claim_${clock.now()}_${randomBase36(9)}`;
    const previousId = this.activeClaimByBrowser.get(browser);
    if (previousId) this.end(previousId)?.settle(false);

    const outcome = new Promise<boolean>((settle) => {
      const stopTimer = clock.after(CLAIM_TIMEOUT_MS, () => {
        this.end(claimId);
        settle(this.markUnclaimed(browser));
      });
      this.pendingWindowClaims.set(claimId, { browser, settle, stopTimer });
    });
    this.activeClaimByBrowser.set(browser, claimId);
    clients.emitToSockets('window:claimFocus', { claimId, browser });
    clients.queueForPolling({ type: 'claimFocus', data: { claimId, browser } }, (name) =>
      browserNamesMatch(name, browser),
    );
    return outcome;
  }

  /** An answer that comes too late, or to a question that was replaced, finds no claim. */
  handleWindowClaimed(claimId: unknown): void {
    const claim = typeof claimId === 'string' ? this.end(claimId) : null;
    if (!claim) return;
    if (this.unclaimedBrowsers.delete(claim.browser)) this.needs.notifyStatus();
    claim.settle(true);
  }

  /** Older extensions answer for windows that belong to no page. The question runs out by itself. */
  handleWindowClaimSkip(_claimId: unknown, _reason: unknown): void {}

  private end(claimId: string): PendingClaim | null {
    const claim = this.pendingWindowClaims.get(claimId);
    if (!claim) return null;
    claim.stopTimer();
    this.pendingWindowClaims.delete(claimId);
    this.activeClaimByBrowser.delete(claim.browser);
    return claim;
  }

  private markUnclaimed(browser: string): false {
    this.unclaimedBrowsers.add(browser);
    this.needs.notifyStatus();
    this.onUnclaimed.tell(browser);
    return false;
  }

  /**
   * An extension has shaken hands. Only one more of a browser's profiles than before clears its mark: one that
   * reconnects says nothing about the profile that lacks it.
   */
  checkAndClearUnclaimedOnNewConnection(browser: string): void {
    const count = this.needs.clients.countFor(browser);
    const countBefore = this.lastExtensionCountByBrowser.get(browser) ?? 0;
    this.lastExtensionCountByBrowser.set(browser, count);
    if (!isSafari(browser) && count <= countBefore) return;
    for (const marked of this.unclaimedBrowsers) {
      if (browserNamesMatch(marked, browser)) this.unclaimedBrowsers.delete(marked);
    }
    this.needs.notifyStatus();
  }

  getUnclaimedBrowsers(): string[] {
    return [...this.unclaimedBrowsers];
  }

  /** Ends every open question without marking anything. */
  stop(): void {
    for (const claimId of [...this.pendingWindowClaims.keys()]) this.end(claimId)?.settle(false);
  }
}

const isSafari = (browser: string) => browser.toLowerCase().includes('safari');

const randomBase36 = (length: number) =>
  Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('');
