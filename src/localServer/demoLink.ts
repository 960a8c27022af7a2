import type { AppWindow, Stop } from '../platform/platform.ts';
import type { Timers } from '../utils/timers.ts';
import type { ExtensionClients } from './extensionClients.ts';
import type { BlockEvent } from './payloads.ts';

/** Ends a demo that no page ended, so that ordinary blocks stop raising the window. */
const LONGEST_DEMO_MS = 60_000;
/** Leaves the person time to see the page being blocked. */
const REVEAL_DELAY_MS = 1500;

interface Needs {
  clients: ExtensionClients;
  timers: Timers;
  getMainWindow(): AppWindow | null;
}

/** The onboarding's live demo: extensions block a page for certain, and onboarding sees the block. */
export class DemoLink {
  readonly #needs: Needs;
  #stopDemoTimer: Stop | null = null;
  readonly #pendingReveals = new Set<Stop>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  get demoArmed(): boolean {
    return this.#stopDemoTimer !== null;
  }

  /** Sends the patterns to block along with the demo, so that no extension has to wait for the settings with them. */
  armDemo({ patterns = [], beat = 1 }: { patterns?: string[]; beat?: number } = {}): { ok: boolean } {
    const { clients, timers } = this.#needs;
    const data = { patterns, beat };
    const reached =
      clients.emitToRecordedSockets('demo:arm', data) + clients.queueForPolling({ type: 'demoArm', data });
    this.#endDemo();
    if (reached > 0) {
      this.#stopDemoTimer = timers.after(LONGEST_DEMO_MS, () => {
        this.#stopDemoTimer = null;
      });
    }
    return { ok: this.demoArmed };
  }

  disarmDemo({ closeTab = false }: { closeTab?: boolean } = {}): void {
    this.#endDemo();
    const { clients } = this.#needs;
    clients.emitToRecordedSockets('demo:disarm', { closeTab });
    clients.queueForPolling({ type: 'demoDisarm', data: { closeTab } });
  }

  /** Ends the demo, and also cancels a pending raise of the window, which `disarmDemo` would let happen. */
  stop(): void {
    this.#endDemo();
    for (const cancel of this.#pendingReveals) cancel();
    this.#pendingReveals.clear();
  }

  #endDemo(): void {
    this.#stopDemoTimer?.();
    this.#stopDemoTimer = null;
  }

  /** Shows onboarding a block that an extension reported, while the demo runs. */
  handleBlockFired(block: BlockEvent, transport: 'ws' | 'http'): void {
    const window = this.#needs.getMainWindow();
    if (!this.demoArmed || !window) return;
    window.push('onboarding:blockFired', { ...block, transport });
    // An extension that polls reports a block so late that the person has come back to this window by themselves.
    if (transport === 'http') return;
    const cancel = this.#needs.timers.after(REVEAL_DELAY_MS, () => {
      this.#pendingReveals.delete(cancel);
      if (window.isDestroyed()) return;
      window.show();
      window.focus();
    });
    this.#pendingReveals.add(cancel);
  }
}
