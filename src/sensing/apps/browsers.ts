export { browserNamesMatch } from '@workmosaic/shared';

export interface BrowserDefinition {
  /** Bundle names in the Applications folders. */
  readonly macOS: readonly string[];
  /** Paths below a program-files or local application-data folder. */
  readonly windows: readonly string[];
  readonly linux: readonly string[];
}

/**
 * The one table of known browsers: a browser becomes known everywhere by a row here. The key is the canonical name,
 * which macOS reports for the frontmost application. Order counts: where two browsers share an executable name, the
 * earlier row keeps it.
 */
export const BROWSER_DEFINITIONS: Readonly<Record<string, BrowserDefinition>> = {
  'Google Chrome': {
    macOS: ['Google Chrome.app'],
    windows: ['Google\\Chrome\\Application\\chrome.exe'],
    linux: ['google-chrome', 'google-chrome-stable'],
  },
  Firefox: { macOS: ['Firefox.app'], windows: ['Mozilla Firefox\\firefox.exe'], linux: ['firefox'] },
  'Microsoft Edge': {
    macOS: ['Microsoft Edge.app'],
    windows: ['Microsoft\\Edge\\Application\\msedge.exe'],
    linux: ['microsoft-edge', 'microsoft-edge-stable'],
  },
  'Brave Browser': {
    macOS: ['Brave Browser.app'],
    windows: ['BraveSoftware\\Brave-Browser\\Application\\brave.exe'],
    linux: ['brave-browser', 'brave'],
  },
  Arc: { macOS: ['Arc.app'], windows: [], linux: [] },
  Safari: { macOS: ['Safari.app'], windows: [], linux: [] },
  Opera: {
    macOS: ['Opera.app', 'Opera GX.app'],
    windows: [
      'Opera\\opera.exe',
      'Programs\\Opera\\opera.exe',
      'Programs\\Opera GX\\opera.exe',
      'Opera Software\\Opera GX Stable\\opera.exe',
    ],
    linux: ['opera'],
  },
  Vivaldi: {
    macOS: ['Vivaldi.app'],
    windows: ['Vivaldi\\Application\\vivaldi.exe'],
    linux: ['vivaldi', 'vivaldi-stable'],
  },
  Comet: {
    macOS: ['Comet.app'],
    windows: ['Comet\\Application\\comet.exe', 'Perplexity\\Comet\\Application\\comet.exe'],
    linux: [],
  },
  Chromium: {
    macOS: ['Chromium.app'],
    windows: ['Chromium\\Application\\chrome.exe'],
    linux: ['chromium', 'chromium-browser'],
  },
  Dia: { macOS: ['Dia.app'], windows: [], linux: [] },
  Atlas: { macOS: ['Atlas.app', 'ChatGPT Atlas.app'], windows: [], linux: [] },
};

/** Every name under which an operating system reports a browser, in lower case, with the browser's canonical name. */
export const BROWSER_APP_IDENTIFIERS: ReadonlyMap<string, string> = identifyBrowsers();

function identifyBrowsers(): Map<string, string> {
  const identifiers = new Map<string, string>();
  for (const [name, { macOS, windows, linux }] of Object.entries(BROWSER_DEFINITIONS)) {
    const reported = [
      name,
      ...macOS.map((bundle) => bundle.replace(/\.app$/i, '')),
      ...windows.map((path) =>
        path
          .split(/[\\/]/)
          .at(-1)!
          .replace(/\.exe$/i, ''),
      ),
      ...linux,
    ];
    for (const identifier of reported.map((each) => each.toLowerCase())) {
      if (!identifiers.has(identifier)) identifiers.set(identifier, name);
    }
  }
  return identifiers;
}

export function isBrowserApp(appName: unknown): boolean {
  return canonicalBrowserName(appName) !== null;
}

/** The table's name of a browser that goes by exactly this name, or null when none does. */
export function browserCalled(appName: string): string | null {
  return BROWSER_APP_IDENTIFIERS.get(appName.toLowerCase()) ?? null;
}

/** Other editions are installed beside a browser; their extension reports pages under the browser's own name. */
const EDITION =
  / (?:beta|dev|developer|developer edition|canary|nightly|snapshot|technology preview|for testing)$/i;

/** The table's name of a browser that is in front, in whichever edition, or null when the application is none. */
export function canonicalBrowserName(appName: unknown): string | null {
  return typeof appName === 'string' ? browserCalled(appName.replace(EDITION, '')) : null;
}
