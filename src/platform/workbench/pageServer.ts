import { createReadStream, readFileSync, statSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize, sep } from 'node:path';

/** The pages' own name: their storage stays theirs whatever port serves them. */
export const PAGES_HOST = 'workmosaic.localhost';
export const PAGES_ORIGIN = `http://${PAGES_HOST}`;
const DOCUMENT = '/index.html';
export const PAGES_URL = PAGES_ORIGIN + DOCUMENT;

/**
 * Shown for the moment before a page of the program, so that no window flashes white. It comes from the pages' own
 * host, because a page from another one would cost each window a second process.
 */
export const EMPTY_PAGE_URL = `${PAGES_ORIGIN}/empty`;
const EMPTY_PAGE = '<!doctype html><title>Workmosaic</title><body style="background:#1a1a1a">';

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.json': 'application/json',
};

type Answer = (request: IncomingMessage, response: ServerResponse) => void;

/**
 * Serves the built pages to the workbench's browser; every other name on this port goes to `others`. The document stays
 * the one that was there at first, and with it the files that it names, though the pages are built anew meanwhile.
 */
export async function servePageFiles(
  folder: string,
  others: Answer,
  wantedPort: number,
  /** Runs ahead of every script of the pages. */
  firstScript = '',
): Promise<{ port: number; server: Server }> {
  const document = withScript(firstScript, readFileSync(join(folder, DOCUMENT), 'utf8'));
  const server = createServer((request, response) => {
    if (request.headers.host !== PAGES_HOST) return others(request, response);
    const path = pathOf(request);
    if (path === '/empty') sendDocument(response, EMPTY_PAGE);
    else if (path === DOCUMENT) sendDocument(response, document);
    else serveFile(folder, path, response);
  });
  const listen = (port: number) =>
    new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(port, '127.0.0.1', () => {
        server.off('error', reject);
        resolve();
      });
    });
  // Another program may have taken the port since the last start.
  await listen(wantedPort).catch(() => listen(0));
  server.unref();
  return { port: (server.address() as AddressInfo).port, server };
}

export function sendDocument(response: ServerResponse, html: string): void {
  response.writeHead(200, { 'Content-Type': types['.html'], 'Cache-Control': 'no-cache' }).end(html);
}

function withScript(script: string, html: string): string {
  if (!script) return html;
  return html.replace(
    '<head>',
    () => `<head><script>${script.replaceAll('</script', '<\\/script')}</script>`,
  );
}

/** Empty for an address that cannot be read: it names no file. */
function pathOf(request: IncomingMessage): string {
  try {
    return decodeURIComponent(new URL(request.url ?? '/', PAGES_ORIGIN).pathname);
  } catch {
    return '';
  }
}

export function serveFile(folder: string, path: string, response: ServerResponse): void {
  const file = join(folder, normalize(path));
  const size = file.startsWith(folder + sep) ? sizeOf(file) : null;
  if (size === null) {
    response.writeHead(404).end();
    return;
  }
  response.writeHead(200, {
    'Content-Type': types[extname(file)] ?? 'application/octet-stream',
    'Content-Length': size,
    // Built files carry a hash of their content in their names; the document names them.
    'Cache-Control': /(^|\/)assets\//.test(path) ? 'max-age=31536000, immutable' : 'no-cache',
  });
  createReadStream(file).pipe(response);
}

function sizeOf(file: string): number | null {
  try {
    const facts = statSync(file);
    return facts.isFile() ? facts.size : null;
  } catch {
    return null;
  }
}
