import { browserNamesMatch, isRecord, trimmedTextOf } from '@workmosaic/shared';

/** An extension that connects this soon after an install page was opened is taken for the one installed there. */
export const HINT_TTL_MS = 90_000;

const CHROME = 'Google Chrome';

/** Browsers in which the extension believes that it runs in Google Chrome. */
export const CHROME_AMBIGUOUS: readonly string[] = ['Comet', 'Atlas', 'Dia', 'Chromium'];

/** By browser in which an install page was opened lately, the time (epoch ms) until which this hint counts. */
const pendingBrowserHints = new Map<string, number>();

/**
 * Notes that the person is about to install the extension in this browser. Only browsers that report Google Chrome need
 * such a hint. In any other the extension names the browser, and the unused hint would be given to the next extension.
 */
export function markBrowserOpenedForInstall(browser: unknown, nowMs: number = Date.now()): void {
  if (typeof browser !== 'string') return;
  const reportsChrome = [CHROME, ...CHROME_AMBIGUOUS].some((name) => browserNamesMatch(name, browser));
  if (reportsChrome) pendingBrowserHints.set(browser, nowMs + HINT_TTL_MS);
}

function takePendingBrowserHint(nowMs: number): string | null {
  let latest: [browser: string, expiresMs: number] | null = null;
  for (const [browser, expiresMs] of pendingBrowserHints) {
    if (expiresMs < nowMs) pendingBrowserHints.delete(browser);
    else if (latest === null || expiresMs > latest[1]) latest = [browser, expiresMs];
  }
  if (latest) pendingBrowserHints.delete(latest[0]);
  return latest?.[0] ?? null;
}

interface Surroundings {
  nowMs: number;
  getRunningBrowsers(): readonly string[];
}

/** The browser that an extension runs in: as resolved by an earlier handshake, as reported, or as the hints suggest. */
export function resolveBrowser(
  extensionInfo: unknown,
  fallback: string,
  { nowMs, getRunningBrowsers }: Surroundings,
): string {
  if (!isRecord(extensionInfo)) return fallback;
  const claimed = trimmedTextOf(extensionInfo.claimedBrowser);
  if (claimed) return claimed;

  const reported = trimmedTextOf(extensionInfo.browser);
  const isNamed = reported !== '' && reported !== 'unknown';
  if (isNamed && reported !== CHROME) return reported;
  if (!isNamed && fallback !== CHROME) return fallback;
  return takePendingBrowserHint(nowMs) ?? onlyAmbiguousBrowser(getRunningBrowsers) ?? CHROME;
}

/** The only running browser that reports Google Chrome, or null if there are several or Google Chrome itself runs. */
function onlyAmbiguousBrowser(getRunningBrowsers: Surroundings['getRunningBrowsers']): string | null {
  try {
    const running = getRunningBrowsers();
    const candidates = running.filter((name) => CHROME_AMBIGUOUS.includes(name));
    return candidates.length === 1 && !running.includes(CHROME) ? candidates[0] : null;
  } catch (error) {
    console.warn('[LocalServer] Could not look for running browsers:', error);
    return null;
  }
}
