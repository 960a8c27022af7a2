/**
 * What a program on a recorded day reaches outside itself. Requests take real time, which the day's clock has to
 * wait for, and the backend can be out of reach.
 */
export class Network {
  isBackendReachable = true;
  private readonly backendUrl: string;
  private requestsRunning = 0;

  constructor(backendUrl: string) {
    this.backendUrl = backendUrl;
  }

  readonly isBusy = (): boolean => this.requestsRunning > 0;

  /** Takes the place of this process's own requests until the returned function is called. */
  connect(): () => void {
    const { fetch } = globalThis;
    globalThis.fetch = async (target, init) => {
      const url = target instanceof Request ? target.url : String(target);
      if (!this.isBackendReachable && url.startsWith(this.backendUrl)) throw new TypeError('fetch failed');
      this.requestsRunning++;
      try {
        const answer = await fetch(target, init);
        // All of it, so that no part arrives at a later time of the day.
        const body = await answer.arrayBuffer();
        return new Response(body.byteLength > 0 ? body : null, answer);
      } finally {
        this.requestsRunning--;
      }
    };
    return () => {
      globalThis.fetch = fetch;
    };
  }
}
