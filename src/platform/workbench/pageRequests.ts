import type { PageAsset } from '../platform.ts';
import type { BrowserPage } from './browser.ts';

export type PageSchemes = ReadonlyMap<string, (url: string) => Promise<PageAsset | null>>;

interface RequestPaused {
  requestId: string;
  request: { url: string };
  resourceType: string;
}

/** Answers the program's own schemes, and asks before the page leaves for another document. */
export function answerPageRequests(
  page: BrowserPage,
  schemes: PageSchemes,
  mayLoad: (url: string) => boolean,
): Promise<unknown> {
  const answer = async ({ requestId, request: { url }, resourceType }: RequestPaused) => {
    const handler = schemes.get(url.slice(0, url.indexOf(':')));
    if (handler) {
      const asset = await handler(url).catch(() => null);
      await page.send('Fetch.fulfillRequest', { requestId, ...toResponse(asset) });
    } else if (resourceType === 'Document' && !mayLoad(url)) {
      await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else {
      await page.send('Fetch.continueRequest', { requestId });
    }
  };
  // A request whose page has gone needs no answer.
  page.on<RequestPaused>('Fetch.requestPaused', (request) => void answer(request).catch(() => undefined));
  return page.send('Fetch.enable', {
    patterns: [
      { urlPattern: '*', resourceType: 'Document' },
      ...[...schemes.keys()].map((scheme) => ({ urlPattern: `${scheme}://*` })),
    ],
  });
}

function toResponse(asset: PageAsset | null) {
  const fromAnyPage = { name: 'Access-Control-Allow-Origin', value: '*' };
  if (!asset) return { responseCode: 404, responseHeaders: [fromAnyPage] };
  return {
    responseCode: 200,
    responseHeaders: [
      fromAnyPage,
      { name: 'Content-Type', value: asset.type },
      { name: 'Cache-Control', value: `max-age=${asset.maxAgeSec ?? 0}` },
    ],
    body: Buffer.from(asset.body).toString('base64'),
  };
}
