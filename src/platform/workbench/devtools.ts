import type { ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';

export type Params = Record<string, unknown>;

interface Waiting {
  resolve(result: never): void;
  reject(error: Error): void;
}

interface Message {
  id?: number;
  method?: string;
  params?: Params;
  sessionId?: string;
  result?: never;
  error?: { message: string };
}

type EventListener = (params: never) => void;
type SessionEventListener = (method: string, params: Params, sessionId: string) => void;

/**
 * Speaks the DevTools protocol with a browser over its debugging pipe: no port is opened, so no other program
 * on the machine can take part, and the browser ends by itself when this process does.
 */
export class DevTools {
  readonly #write: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Set<EventListener>>();
  #onSessionEvent: SessionEventListener = () => undefined;
  #lastId = 0;
  #closed = false;
  #rest: Buffer[] = [];

  constructor(browser: ChildProcess) {
    this.#write = browser.stdio[3] as Writable;
    const read = browser.stdio[4] as Readable;
    read.on('data', (chunk: Buffer) => this.#take(chunk));
    // The browser's end shows as a broken pipe here; `exit` of the process tells the owner.
    this.#write.on('error', () => this.close());
    read.on('error', () => this.close());
    read.on('close', () => this.close());
  }

  send<T = Params>(method: string, params: Params = {}, sessionId?: string): Promise<T> {
    if (this.#closed) return Promise.reject(new Error(`${method}: the browser is closed`));
    const id = ++this.#lastId;
    this.#write.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return new Promise<T>((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject: (error) => reject(new Error(`${method}: ${error.message}`)) });
    });
  }

  /** Events of the browser itself. */
  on<T = Params>(method: string, listener: (params: T) => void): void {
    const listeners = this.#listeners.get(method) ?? new Set();
    listeners.add(listener as EventListener);
    this.#listeners.set(method, listeners);
  }

  /** Events of single pages. */
  onSessionEvent(listener: SessionEventListener): void {
    this.#onSessionEvent = listener;
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const { reject } of this.#waiting.values()) reject(new Error('the browser is closed'));
    this.#waiting.clear();
  }

  /** Messages end with a zero byte and may arrive in pieces. */
  #take(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end);
      const text = this.#rest.length === 0 ? last : Buffer.concat([...this.#rest, last]);
      this.#rest = [];
      start = end + 1;
      this.#dispatch(JSON.parse(text.toString()) as Message);
    }
    if (start < chunk.length) this.#rest.push(chunk.subarray(start));
  }

  #dispatch(message: Message): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      if (message.error) waiting?.reject(new Error(message.error.message));
      else waiting?.resolve(message.result as never);
      return;
    }
    const { method = '', params = {}, sessionId } = message;
    if (sessionId) this.#onSessionEvent(method, params, sessionId);
    else for (const listener of this.#listeners.get(method) ?? []) listener(params as never);
  }
}
