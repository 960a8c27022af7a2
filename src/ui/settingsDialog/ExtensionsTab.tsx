import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import {
  BrowserIcon,
  EXTENSION_STATUS_LEGEND,
  ExtensionStatusPill,
  openInstallPage,
  openSafariSettings,
} from '../browsers/index.ts';
import { Button, FailedRead, Panel, Row, RowCard } from '../kit/index.ts';
import { SafariSetupGuide } from '../safariGuide/index.ts';
import { type ExtensionRow, extensionRows } from './extensionRows.ts';
import { useBrowserReports } from './useBrowserReports.ts';

function BrowserRow({ row, onShowGuide }: { row: ExtensionRow; onShowGuide: () => void }) {
  const install = () =>
    openInstallPage(row.record).catch((error) => console.error('[ExtensionsTab] Failed to install:', error));
  const enable = async () => (await openSafariSettings()) || onShowGuide();
  return (
    <Row
      icon={<BrowserIcon src={row.iconSrc} />}
      label={row.displayName}
      description={row.description}
      control={
        <>
          <ExtensionStatusPill variant={row.variant} label={row.label} />
          {row.action === 'safari' && <Button onClick={enable}>Enable in Safari</Button>}
          {row.action === 'install' && (
            <Button aria-label={`Install in ${row.displayName}`} onClick={install}>
              Install
            </Button>
          )}
        </>
      }
    />
  );
}

function Legend({ rows }: { rows: readonly ExtensionRow[] }) {
  const entries = EXTENSION_STATUS_LEGEND.filter(({ variant }) =>
    rows.some((row) => row.variant === variant),
  );
  if (entries.length === 0) return null;
  return (
    <RowCard>
      <dl className="grid grid-cols-[auto_1fr] items-center gap-x-3 gap-y-2 px-4 py-3">
        {entries.map(({ variant, label, desc }) => (
          <div key={variant} className="contents">
            <dt>
              <ExtensionStatusPill variant={variant} label={label} />
            </dt>
            <dd className="text-12 text-soft">{desc}</dd>
          </div>
        ))}
      </dl>
    </RowCard>
  );
}

export function ExtensionsTab() {
  const { reports, state, refresh } = useBrowserReports();
  const [showsGuide, setShowsGuide] = useState(false);
  const rows = extensionRows(reports);
  const withoutRows = {
    loading: <Row label="Loading extensions…" />,
    failed: <Row label={<FailedRead onRetry={refresh} />} />,
    read: <Row label="No browsers detected" description="Open a browser, or click Refresh to retry." />,
  };
  return (
    <Panel
      title="Extensions"
      description="Install the Workmosaic extension in each browser you use, so blocking covers your web browsing too."
      action={
        <Button look="quiet" size="small" icon={<RefreshCw />} busy={state === 'loading'} onClick={refresh}>
          Refresh
        </Button>
      }
    >
      <RowCard>
        {rows.map((row) => (
          <BrowserRow key={row.displayName} row={row} onShowGuide={() => setShowsGuide(true)} />
        ))}
        {rows.length === 0 && withoutRows[state]}
      </RowCard>
      <Legend rows={rows} />
      {showsGuide && <SafariSetupGuide onClose={() => setShowsGuide(false)} />}
    </Panel>
  );
}
