import type { NoScanRow } from '@workmosaic/shared';
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { ALLOW_APP_CHALLENGE } from '../blocking/index.ts';
import { Button, cx } from '../kit/index.ts';
import { AddAppOrSitePicker, BlockListItem } from '../listPickers/index.ts';
import type { GuardAction } from '../lockdown/index.ts';
import { useAppListsState } from '../state/index.ts';
import { ListNote, logFailure, Section } from './parts.tsx';

/** The built-in rows. Of those that can't be removed, each label shows once, so that all browsers are one row. */
const systemRowsOf = (list: readonly NoScanRow[]) =>
  list.filter(
    (row) =>
      row.isDefault &&
      (!row.nonRemovable ||
        row === list.find(({ nonRemovable, label }) => nonRemovable && label === row.label)),
  );

export function AllowedTab({ guardAction }: { guardAction: GuardAction }) {
  const lists = useAppListsState();
  const { noScanList, websiteAllowlist } = lists;
  const [showsSystem, setShowsSystem] = useState(false);
  const systemRows = systemRowsOf(noScanList);

  const appItem = ({ app, label, nonRemovable }: NoScanRow) => (
    <BlockListItem
      key={app}
      name={label || app}
      isWebsite={false}
      hideRemove={nonRemovable}
      onRemove={() => lists.removeFromNoScanList(app).catch(logFailure('[AllowedTab] remove app failed:'))}
    />
  );
  const removeSite = (site: string) =>
    lists.removeFromWebsiteAllowlist(site).catch(logFailure('[AllowedTab] remove website failed:'));
  const allowApp = (name: string) =>
    guardAction(
      () => lists.addToNoScanList(name).catch(logFailure('[AllowedTab] add app failed:')),
      ALLOW_APP_CHALLENGE,
    );
  const allowSite = (site: string) =>
    guardAction(() => lists.addToWebsiteAllowlist(site).catch(logFailure('[AllowedTab] add site failed:')), {
      title: 'Allow Website',
      description: 'This will allow this website during focus time. Type the phrase to confirm.',
    });

  return (
    <Section
      title="Allowed apps & websites"
      control={
        <Button
          look="quiet"
          size="small"
          title="Re-add any missing default system apps"
          className="-my-1 -mr-1"
          onClick={() =>
            lists.restoreNoScanDefaults().catch(logFailure('[AllowedTab] restore defaults failed:'))
          }
        >
          Restore defaults
        </Button>
      }
    >
      {lists.isLoading ? (
        <ListNote>Loading…</ListNote>
      ) : noScanList.length + websiteAllowlist.length === 0 ? (
        <ListNote>No items in skip list.</ListNote>
      ) : (
        <ul className="-mx-2">
          {noScanList.filter(({ isDefault }) => !isDefault).map(appItem)}
          {websiteAllowlist.map((site) => (
            <BlockListItem key={`site ${site}`} name={site} isWebsite onRemove={() => removeSite(site)} />
          ))}
          {systemRows.length > 0 && (
            <li>
              <button
                type="button"
                aria-expanded={showsSystem}
                onClick={() => setShowsSystem(!showsSystem)}
                className="flex h-9 w-full items-center gap-2 rounded-control px-2 hover:bg-hover"
              >
                <ChevronRight aria-hidden className={cx('size-4 text-soft', showsSystem && 'rotate-90')} />
                System apps <span className="tabular text-12 text-soft">{systemRows.length}</span>
              </button>
              {showsSystem && <ul className="pl-6">{systemRows.map(appItem)}</ul>}
            </li>
          )}
        </ul>
      )}
      <AddAppOrSitePicker
        installedApps={lists.installedApps}
        excludeApps={noScanList.map(({ app }) => app)}
        verb="allow"
        onAddApp={allowApp}
        onAddWebsite={allowSite}
      />
    </Section>
  );
}
