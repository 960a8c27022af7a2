import { createServer, type RequestListener, type Server } from 'node:http';

/** The backend lists the same five as allowed redirect addresses. */
export const OAUTH_LOOPBACK_PORTS = [53682, 53683, 53684, 53685, 53686];

const TRY_NEXT = new Set(['EADDRINUSE', 'EACCES', 'EADDRNOTAVAIL']);

/** Listens for the provider's redirect, on this machine alone, at the first port that is free. */
export async function bindLoopbackServer(
  answer: RequestListener,
): Promise<{ server: Server; redirectTo: string }> {
  for (const port of OAUTH_LOOPBACK_PORTS) {
    const server = createServer((request, response) => {
      // Any site can load this address as a picture, a frame or data; the provider sends the whole page here.
      const { 'sec-fetch-dest': destination = 'document' } = request.headers;
      if (destination === 'document') answer(request, response);
      else response.writeHead(403).end();
    });
    try {
      await new Promise<void>((listening, failed) => {
        server.once('error', failed);
        server.listen(port, '127.0.0.1', listening);
      });
      return { server, redirectTo: `http://127.0.0.1:${port}` };
    } catch (error) {
      if (!TRY_NEXT.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
    }
  }
  throw new Error('No free local port available. Close other applications and try again.');
}
