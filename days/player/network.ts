import type { RunningBackend } from '../../backend/server.ts';

export type BackendAddress = Pick<RunningBackend, 'url' | 'anonKey'>;

/**
 * What the program reaches outside itself on a recorded day. Requests take real time, which the day's clock has to
 * wait for, and the backend can be out of reach.
 */
export class Network {
  isBackendReachable = true;
  /** Holds back the answer to a request for as long as it likes; the day's clock goes on meanwhile. */
  holdBack?: (url: string) => Promise<void> | undefined;
  #requestsRunning = 0;

  /** Replaces `fetch` for this whole process. */
  constructor(backend: BackendAddress) {
    process.env.SUPABASE_URL = backend.url;
    process.env.SUPABASE_ANON_KEY = backend.anonKey;
    const { fetch } = globalThis;
    globalThis.fetch = async (target, init) => {
      const url = target instanceof Request ? target.url : String(target);
      if (!this.isBackendReachable && url.startsWith(backend.url)) throw new TypeError('fetch failed');
      let whole: Response;
      this.#requestsRunning++;
      try {
        const answer = await fetch(target, init);
        // A stream that a server keeps open for its news never ends.
        const isOpenStream = answer.headers.get('content-type')?.startsWith('text/event-stream');
        if (isOpenStream && (init?.method ?? 'GET') === 'GET') return answer;
        // All of it, so that no part arrives at a later time of the day.
        const body = await answer.arrayBuffer();
        whole = new Response(body.byteLength > 0 ? body : null, answer);
      } finally {
        this.#requestsRunning--;
      }
      await this.holdBack?.(url);
      return whole;
    };
  }

  readonly isBusy = (): boolean => this.#requestsRunning > 0;
}
