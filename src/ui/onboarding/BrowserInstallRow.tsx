import { type ReactNode, useState } from 'react';
import type { ExtensionCatalogueRow } from '../../bridge/channels/extensions.ts';
import {
  BrowserIcon,
  browserDisplayName,
  browserIcon,
  isHttpUrl,
  isSafariBrowser,
  openInstallPage,
  openSafariSettings,
} from '../browsers/index.ts';
import { Button, Row, Spinner } from '../kit/index.ts';
import { openPage } from '../openPage.ts';
import { EXTENSION_PAGE_URL } from '../product/index.ts';
import { CheckMark, WarningSign } from './stepParts.tsx';
import type { InstalledBrowser } from './useInstalledBrowsers.ts';

/** About as long as a browser takes to come up with the page. */
const OPENING_MS = 2000;

function InstallButton({
  extension,
  displayName,
}: {
  extension: ExtensionCatalogueRow;
  displayName: string;
}) {
  const [isOpening, setOpening] = useState(false);
  const install = async () => {
    setOpening(true);
    await openInstallPage(extension).catch(() => openPage(EXTENSION_PAGE_URL));
    setTimeout(() => setOpening(false), OPENING_MS);
  };
  return (
    <Button aria-label={`Install in ${displayName}`} busy={isOpening} onClick={install}>
      Install
    </Button>
  );
}

const marked = (mark: ReactNode, word: string) => (
  <>
    {mark} <span className="text-12 text-soft">{word}</span>
  </>
);

function stateOf(browser: InstalledBrowser, onShowGuide: () => void): { control?: ReactNode; note?: string } {
  const { name, extension, connectionCount, missingPermissions, disk } = browser;
  const displayName = browserDisplayName(name);
  const isSafari = isSafariBrowser(name);
  if (!extension) return { control: <span className="text-12 text-faint">Not supported</span> };
  if (connectionCount > 0) {
    const note = 'Enable "All Websites: Allow" in Safari Settings → Extensions → Workmosaic';
    return missingPermissions ? { control: <WarningSign />, note } : { control: <CheckMark /> };
  }
  const isTurnedOff = disk?.installed && disk.enabled === false;
  if (isTurnedOff && !isSafari) {
    return {
      control: marked(<WarningSign />, 'Disabled'),
      note: `The extension is installed but turned off. Turn it back on in ${displayName}'s extensions page.`,
    };
  }
  // Safari's extension comes with the program: while it is off, opening Safari would connect nothing.
  if (disk?.installed && !isTurnedOff) {
    return { control: marked(<Spinner />, 'Installed'), note: `Open ${displayName} to finish connecting.` };
  }
  if (isSafari) {
    const enable = async () => (await openSafariSettings()) || onShowGuide();
    return { control: <Button onClick={enable}>Enable in Safari</Button> };
  }
  return isHttpUrl(extension.install_link)
    ? { control: <InstallButton extension={extension} displayName={displayName} /> }
    : {};
}

export function BrowserInstallRow({
  browser,
  onShowGuide,
}: {
  browser: InstalledBrowser;
  onShowGuide: () => void;
}) {
  const { name, extension, connectionCount } = browser;
  const { control, note } = stateOf(browser, onShowGuide);
  return (
    <Row
      icon={
        <span className={extension ? undefined : 'opacity-50 grayscale'}>
          <BrowserIcon src={browserIcon(name)} />
        </span>
      }
      label={
        <>
          <span className={extension ? undefined : 'text-faint'}>{browserDisplayName(name)}</span>
          {extension && connectionCount > 0 && (
            <span className="ml-2 font-normal text-12 text-good">
              {' '}
              Connected{connectionCount > 1 && ` (${connectionCount})`}
            </span>
          )}
        </>
      }
      description={note}
      control={control}
    />
  );
}
