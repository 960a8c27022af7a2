import {
  NarrowRealtimeSubscriber,
  type RealtimeClient,
  type SettingsBackendTransport,
} from '@workmosaic/shared';
import type { AppWindow, WindowHost } from '../platform/platform.ts';

const TAG = '[RealtimeSubscriber]';

export interface RealtimeSubscriberNeeds {
  settingsManager: { supabaseTransport?: SettingsBackendTransport };
  getMainWindow(): AppWindow | null;
  windows: Pick<WindowHost, 'all'>;
}

/**
 * Tells the pages when the account's `user_settings` row changes elsewhere. It runs only while the settings manager
 * offers a way to the backend; without one, every start ends at once.
 */
export class DesktopRealtimeSubscriber {
  readonly #needs: RealtimeSubscriberNeeds;
  #channels: NarrowRealtimeSubscriber | null = null;
  #userId: string | null = null;

  constructor(needs: RealtimeSubscriberNeeds) {
    this.#needs = needs;
  }

  async start(): Promise<void> {
    const transport = this.#needs.settingsManager.supabaseTransport;
    if (!transport) return console.warn(`${TAG} No supabase transport; skipping start`);
    if (!(await transport.isAuthenticated().catch(() => false))) return;
    const userId = transport.currentUserId || (await transport.getUserId().catch(() => null));
    if (!userId) return console.warn(`${TAG} No user ID; skipping start`);
    if (this.#userId === userId) return;
    await this.stop();
    // Another call of `start` got here first.
    if (this.#channels) return;
    const client = transport.getSupabaseClient() as RealtimeClient | null;
    if (!client) return console.warn(`${TAG} No supabase client; skipping start`);

    this.#channels = new NarrowRealtimeSubscriber(client, 'desktop');
    this.#userId = userId;
    this.#channels.subscribe('user_settings', `user_id=eq.${userId}`, ({ new: row }) => {
      if (row) this.#push(row);
    });
    console.log(`${TAG} Started for user ${userId}`);
  }

  async stop(): Promise<void> {
    const channels = this.#channels;
    if (!channels) return;
    this.#channels = null;
    this.#userId = null;
    try {
      await channels.unsubscribeAll();
    } catch (error) {
      console.error(`${TAG} unsubscribeAll failed:`, error);
    }
    console.log(`${TAG} Stopped`);
  }

  #push(row: Record<string, unknown>): void {
    const windows = [this.#needs.getMainWindow(), ...this.#needs.windows.all()];
    windows.find((window) => window?.isDestroyed() === false)?.push('user-settings-changed', row);
  }
}
