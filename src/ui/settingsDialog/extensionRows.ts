import type {
  ExtensionCatalogueRow,
  ExtensionConnection,
  ExtensionDiskStatus,
} from '../../bridge/channels/extensions.ts';
import {
  browserDisplayInfo,
  browserNameMatches,
  type ExtensionStatus,
  extensionIn,
  isHttpUrl,
  isSafariBrowser,
} from '../browsers/index.ts';

/** All that the background process knows of the browsers on this computer. */
export interface BrowserReports {
  records: ExtensionCatalogueRow[];
  connected: ExtensionConnection[];
  detected: string[];
  unclaimed: string[];
  installed: string[];
  diskStatus: ExtensionDiskStatus;
}

interface Standing {
  variant: ExtensionStatus;
  label: string;
  description?: string;
}

export interface ExtensionRow extends Standing {
  record: ExtensionCatalogueRow;
  displayName: string;
  iconSrc?: string;
  action?: 'install' | 'safari';
}

const isAmong = (browsers: readonly string[], name: string) =>
  browsers.some((browser) => browserNameMatches(browser, name));

function standingOf({ name, supports_profiles }: ExtensionCatalogueRow, reports: BrowserReports): Standing {
  const {
    connectionCount: count,
    missingPermissions,
    disk,
  } = extensionIn(name, reports.connected, reports.diskStatus);
  const hasProfiles = supports_profiles !== false;
  const isUnclaimed = isAmong(reports.unclaimed, name);
  if (count > 0) {
    if (isUnclaimed && hasProfiles)
      return { variant: 'partial', label: `${count} of ${count + 1}+ profiles` };
    if (isSafariBrowser(name) && missingPermissions) {
      const description = 'Needs "All Websites: Allow" in Safari settings.';
      return { variant: 'partial', label: 'Permissions needed', description };
    }
    const label = hasProfiles && count > 1 ? `Connected · ${count} profiles` : 'Connected';
    return { variant: 'connected', label };
  }
  if (disk && !disk.installed) return { variant: 'warning', label: 'Not installed' };
  if (disk?.enabled === false) {
    const description = isSafariBrowser(name)
      ? 'Turn it on in Safari settings.'
      : `Turn it back on in ${browserDisplayInfo(name).displayName}'s extensions page.`;
    return { variant: 'warning', label: 'Disabled', description };
  }
  // A browser that is closed can't connect; that its extension is in place is all that can be asked of it.
  const isInUse = isUnclaimed || isAmong(reports.detected, name);
  return disk && !isInUse
    ? { variant: 'connected', label: 'Connected' }
    : { variant: 'warning', label: 'Not connected' };
}

function actionOf({ name, install_link }: ExtensionCatalogueRow, standing: Standing): ExtensionRow['action'] {
  if (standing.variant === 'connected') return undefined;
  if (isSafariBrowser(name)) return 'safari';
  return standing.label !== 'Disabled' && isHttpUrl(install_link) ? 'install' : undefined;
}

/** One row for each browser on this computer that the extension is published for. */
export function extensionRows(reports: BrowserReports): ExtensionRow[] {
  const here = [
    ...reports.installed,
    ...reports.detected,
    ...reports.connected.map(({ browser }) => browser),
  ];
  const rows = new Map<string, ExtensionRow>();
  for (const record of reports.records) {
    const { displayName, iconSrc } = browserDisplayInfo(record.name);
    if (rows.has(displayName) || !isAmong(here, record.name)) continue;
    const standing = standingOf(record, reports);
    rows.set(displayName, { record, displayName, iconSrc, ...standing, action: actionOf(record, standing) });
  }
  return [...rows.values()];
}
