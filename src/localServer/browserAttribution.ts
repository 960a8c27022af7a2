import { browserNamesMatch, isRecord, trimmedTextOf } from '@workmosaic/shared';

/** How long after its install page was opened an extension may connect for the first time. */
export const HINT_TTL_MS = 90_000;

const CHROME = 'Google Chrome';

/** Browsers whose extension takes itself for one in Google Chrome. */
export const CHROME_AMBIGUOUS: readonly string[] = ['Comet', 'Atlas', 'Dia', 'Chromium'];

/** Browsers whose install page was opened lately, and until when (epoch ms) that says something. */
const pendingBrowserHints = new Map<string, number>();

/**
 * Notes that the person is about to install the extension in this browser. Only for browsers that report Google
 * Chrome: another one names itself, and its unused hint would be taken for the next extension that does not.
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

/** The browser that an extension runs in: as it was resolved before, as it reports, or as the surroundings tell. */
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

/** The one running browser that can be meant, as long as Google Chrome itself does not run. */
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
