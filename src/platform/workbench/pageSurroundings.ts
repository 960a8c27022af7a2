import type { BrowserPage } from './browser.ts';

/** What a page learns of the computer around it. */
export interface Surroundings {
  online: boolean;
  /** Empty at home, where the browser knows it. */
  timeZone: string;
}

/** What a page finds by itself. Telling it costs the browser a report of everything that the page loads. */
export function isUsual({ online, timeZone }: Surroundings): boolean {
  return online && timeZone === '';
}

const outsideAddresses = ['https://*', 'wss://*', 'ws://*', 'http://127.0.0.1*', 'http://localhost*'];

export function surroundPage(page: BrowserPage, { online, timeZone }: Surroundings): void {
  const told = [
    page.send('Emulation.setTimezoneOverride', { timezoneId: timeZone }),
    page.send('Network.enable'),
    // The program's own pages are there without a network.
    page.send('Network.setBlockedURLs', { urls: online ? [] : outsideAddresses }),
    page.send('Network.overrideNetworkState', {
      offline: !online,
      latency: 0,
      downloadThroughput: -1,
      uploadThroughput: -1,
    }),
  ];
  for (const sent of told) sent.catch(() => undefined);
}
