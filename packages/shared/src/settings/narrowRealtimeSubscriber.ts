/** What the subscriber uses of the backend's client library. */
export interface RealtimeClient {
  channel(name: string): RealtimeChannel;
  removeChannel(channel: RealtimeChannel): Promise<unknown>;
}

export interface RealtimeChannel {
  // biome-ignore lint/suspicious/noExplicitAny: the library overloads `on` by literal types of its own
  on(type: any, filter: any, listener: (change: any) => void): RealtimeChannel;
  subscribe(): unknown;
}

export type RowChange = { new?: Record<string, unknown> };

/** Follows the changes of single rows, each subscription on a channel of its own. */
export class NarrowRealtimeSubscriber {
  readonly #client: RealtimeClient;
  readonly #tag: string;
  #channels: RealtimeChannel[] = [];

  constructor(client: RealtimeClient, tag: string) {
    this.#client = client;
    this.#tag = tag;
  }

  /** `filter` in the backend's form, such as `user_id=eq.` with an id. */
  subscribe(table: string, filter: string, listener: (change: RowChange) => void): void {
    const channel = this.#client.channel(`${this.#tag}:${table}:${filter}`);
    channel.on('postgres_changes', { event: '*', schema: 'public', table, filter }, listener).subscribe();
    this.#channels.push(channel);
  }

  async unsubscribeAll(): Promise<void> {
    const channels = this.#channels;
    this.#channels = [];
    await Promise.all(channels.map((channel) => this.#client.removeChannel(channel)));
  }
}
