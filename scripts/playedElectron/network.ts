import { EventEmitter } from 'node:events';
import { type ClientRequest as Asked, request as ask } from 'node:http';
import type { ClientRequestConstructorOptions } from 'electron';
import { needsReady, refuseUndefined } from './life.ts';

/** Only the browser's own code may write these. */
const OWN_HEADERS = /^(content-length|host|trailer|te|upgrade|cookie2|keep-alive|transfer-encoding)$/i;

/**
 * The shell's own network. As on a company's computer, it alone gets out: nothing else can even look up a name that ends
 * in `.invalid`. Here each of them leads to the server in `PLAYED_SERVER`.
 */
class ClientRequest extends EventEmitter {
  readonly #options: ClientRequestConstructorOptions;
  #asked: Asked | null = null;
  #isFollowing = false;

  constructor(options: ClientRequestConstructorOptions) {
    super();
    needsReady('net.request');
    refuseUndefined(options);
    for (const name of Object.keys(options.headers ?? {}))
      if (OWN_HEADERS.test(name)) throw new Error('net::ERR_INVALID_ARGUMENT');
    if (options.cache !== 'no-store') throw new Error('Answers would be kept on the disk');
    if (options.credentials || options.useSessionCookies) throw new Error('Cookies would be kept');
    this.#options = options;
  }

  end(body?: Buffer): this {
    this.#send(new URL(this.#options.url!), body);
    return this;
  }

  #send(url: URL, body?: Buffer): void {
    const fail = (reason: string) => void this.emit('error', new Error(reason));
    const server = process.env.PLAYED_SERVER;
    if (!server || !url.hostname.endsWith('.invalid')) {
      setImmediate(fail, 'net::ERR_NAME_NOT_RESOLVED');
      return;
    }
    const { method, headers } = this.#options;
    this.#asked = ask(new URL(url.pathname + url.search, server), { method, headers });
    this.#asked.on('error', () => fail('net::ERR_CONNECTION_CLOSED'));
    this.#asked.on('response', (response) => {
      const { statusCode = 0, headers } = response;
      // The shell reads them as UTF-8, and the runtime byte by byte.
      for (const [name, value] of Object.entries(headers))
        headers[name] = Buffer.from(String(value), 'latin1').toString();
      if (!headers.location) return this.emit('response', response);
      const target = new URL(headers.location, url);
      this.#isFollowing = false;
      this.emit('redirect', statusCode, method, target.href, { location: [headers.location] });
      response.resume();
      if (this.#isFollowing) this.#send(target, body);
      else fail('Redirect was cancelled');
    });
    this.#asked.end(body);
  }

  followRedirect(): void {
    this.#isFollowing = true;
  }

  /** Tells nobody of an error. */
  abort(): void {
    this.removeAllListeners();
    this.on('error', () => undefined);
    this.#asked?.destroy();
  }
}

export const net = { request: (options: ClientRequestConstructorOptions) => new ClientRequest(options) };
