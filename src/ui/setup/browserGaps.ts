import type { ExtensionCatalogueRow } from '../../bridge/channels/extensions.ts';
import type { BrowserGap } from '../../bridge/channels/support.ts';
import {
  browserDisplayInfo,
  browserNameMatches,
  isSafariBrowser,
  openInstallPage,
} from '../browsers/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { useRequest } from '../useRequest.ts';

const NO_CATALOGUE: ExtensionCatalogueRow[] = [];

export interface BrowserGapItem extends BrowserGap {
  /** Identifies the browser's row in the card, and its toast. */
  key: string;
  displayName: string;
  iconSrc?: string;
  safari: boolean;
  /** Where the extension is installed from; Safari's comes with the program. */
  store?: ExtensionCatalogueRow;
}

export function describeGap(gap: BrowserGap, catalogue: readonly ExtensionCatalogueRow[]): BrowserGapItem {
  const { browser, gapSec } = gap;
  const { displayName, iconSrc } = browserDisplayInfo(browser);
  const safari = isSafariBrowser(browser);
  const store = safari
    ? undefined
    : catalogue.find(({ name, install_link }) => install_link && browserNameMatches(name, browser));
  return { key: `browser:${browser}`, browser, gapSec, displayName, iconSrc, safari, store };
}

/** Analytics' properties of a nudge about this browser. */
export const gapEvent = ({ browser }: BrowserGap) => ({ item: 'browser_gap', browser });

/** Null for a browser that has no extension. */
export function installAction({ safari, store }: BrowserGapItem, showSafariGuide: () => void) {
  if (safari) return { label: 'Enable in Safari', run: showSafariGuide };
  return store ? { label: 'Install', run: () => openInstallPage(store) } : null;
}

/** The browsers that the extension is published for. Null until they have been read; empty when they can't be. */
export function useExtensionCatalogue(isNeeded = true): readonly ExtensionCatalogueRow[] | null {
  const { answer, loading } = useRequest(isNeeded ? 'catalogue' : null, async () => {
    const cached = await desktopApi()?.extensions.getCached();
    return cached?.length ? cached : desktopApi()?.extensions.fetch();
  });
  return loading ? null : (answer ?? NO_CATALOGUE);
}
