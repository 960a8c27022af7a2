import { addAbortSignal, type Readable } from 'node:stream';
import { ReadableStream } from 'node:stream/web';
import { LOOPBACK_HOSTS } from '@workmosaic/shared';
import { app, type IncomingMessage, net } from 'electron';

/** Node's `fetch`, too, waits so long for a server that says nothing. */
const SILENCE_LIMIT_MS = 300_000;

/**
 * Has `fetch` send whatever leaves this computer through the shell's own network. As a browser does, and Node doesn't,
 * that goes through the system's proxy and trusts the certificates in the system's store. In many companies nothing
 * else gets out.
 */
export function fetchThroughShell(): void {
  const fetchByNode = globalThis.fetch;
  globalThis.fetch = async (input, init) => {
    const { hostname } = new URL(input instanceof Request ? input.url : input);
    return LOOPBACK_HOSTS.includes(hostname) ? fetchByNode(input, init) : fetchOutside(input, init);
  };
}

async function fetchOutside(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  const request = new Request(input, init);
  const body = request.body ? Buffer.from(await request.arrayBuffer()) : undefined;
  await app.whenReady();
  const given = init?.signal ?? request.signal;
  given.throwIfAborted();
  // The shell has a `fetch` too, but that fails where the caller wants to look at a redirect. This keeps no cookies.
  const sent = net.request({
    method: request.method,
    url: request.url,
    headers: Object.fromEntries(request.headers),
    cache: 'no-store',
    redirect: 'manual',
  });

  const over = new AbortController();
  const fail = (cause: unknown) => over.abort(new TypeError('fetch failed', { cause }));
  const silence = setTimeout(fail, SILENCE_LIMIT_MS, new Error('The server says nothing')).unref();
  given.addEventListener('abort', () => over.abort(given.reason), { once: true });
  over.signal.addEventListener('abort', () => {
    clearTimeout(silence);
    sent.abort();
  });

  const answer = await new Promise<IncomingMessage | Response>((resolve, reject) => {
    over.signal.addEventListener('abort', () => reject(over.signal.reason));
    sent.on('error', fail);
    sent.on('redirect', (status, _method, location) => {
      if (request.redirect === 'error') fail(new Error(`Redirected to ${new URL(location).origin}`));
      else if (isFollowed(request, location)) sent.followRedirect();
      else resolve(new Response(null, { status, headers: { location } }));
    });
    sent.on('response', (response) => {
      addAbortSignal(over.signal, response as IncomingMessage & Readable);
      resolve(response);
    });
    sent.end(body);
  });
  if (answer instanceof Response) return answer;

  async function* read(content: AsyncIterable<Uint8Array>) {
    try {
      for await (const chunk of content) {
        silence.refresh();
        yield chunk;
      }
    } catch (error) {
      fail(error);
      throw over.signal.reason;
    } finally {
      over.abort();
    }
  }
  const { statusCode: status } = answer;
  const headers = new Headers();
  // The runtime takes a character for each byte.
  for (const [name, value] of Object.entries(answer.headers))
    headers.set(name, Buffer.from(String(value)).toString('latin1'));
  if (![204, 205, 304].includes(status)) {
    const content = ReadableStream.from(read(answer as IncomingMessage & Readable));
    return new Response(content as BodyInit, { status, headers });
  }
  over.abort();
  return new Response(null, { status, headers });
}

/** A token stays with the server that it is meant for. */
function isFollowed({ redirect, headers, url }: Request, target: string): boolean {
  return (
    redirect === 'follow' && (!headers.has('authorization') || new URL(target).origin === new URL(url).origin)
  );
}
