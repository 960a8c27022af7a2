import { ExternalLink } from 'lucide-react';
import type { KeyboardEvent, MouseEvent } from 'react';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { isHttpUrl } from '../browsers/index.ts';
import { Button, cx, IconButton } from '../kit/index.ts';
import { openPage } from '../openPage.ts';
import { SiteIcon } from '../siteIcons/index.ts';
import { appDisplayName, hostFromUrl } from '../surfaces/index.ts';
import { formatLocalTime } from '../time/index.ts';
import type { BlockActions } from './useBlockActions.ts';

export const blockLabel = (row: Pick<BlockRow, 'app_name' | 'url'>): string =>
  (row.app_name && appDisplayName(row.app_name)) || hostFromUrl(row.url) || 'Unknown';

type Actions = Pick<BlockActions, 'onAlwaysAllow' | 'onAlwaysBlock'>;

const stopHere = (event: MouseEvent | KeyboardEvent) => event.stopPropagation();

function AppActions({
  row,
  added,
  onAlwaysAllow,
  onAlwaysBlock,
}: { row: BlockRow; added: boolean } & Actions) {
  if (row.app_name === null) return null;
  if (added) return <span className="text-12 text-good">Added</span>;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keeps presses on its buttons from folding the row
    <span className="flex gap-1" onClick={stopHere} onKeyDown={stopHere}>
      <Button size="small" look="quiet" onClick={() => onAlwaysAllow(row)}>
        Always allow
      </Button>
      <Button size="small" look="quiet" onClick={() => onAlwaysBlock(row)}>
        Always block
      </Button>
    </span>
  );
}

export function BlockEventDetail({ row, added, ...actions }: { row: BlockRow; added: boolean } & Actions) {
  const { url, page_title: title, reason, active_task_title: task } = row;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press in the detail never folds its row
    <div className="flex flex-col gap-2 pb-3 pl-8" onClick={stopHere} onKeyDown={stopHere}>
      {(title || isHttpUrl(url)) && (
        <p className="flex items-center gap-1">
          {isHttpUrl(url) && (
            <IconButton
              size="small"
              label="Open page"
              title={url}
              icon={<ExternalLink />}
              onClick={() => openPage(url)}
            />
          )}
          <span title={(title || url) ?? undefined} className="selectable truncate">
            {title || hostFromUrl(url) || url}
          </span>
        </p>
      )}
      {reason && <p className="selectable text-soft">{reason}</p>}
      {task && <p className="text-soft">While working on {task}</p>}
      <AppActions row={row} added={added} {...actions} />
    </div>
  );
}

interface RowProps extends Actions {
  row: BlockRow;
  added: boolean;
  expanded: boolean;
  /** For a narrow list: stands in place of the time, and the actions show only in the detail. */
  brief?: string;
  onToggle: (id: string) => void;
}

export function BlockEventRow({ row, added, expanded, brief, onToggle, ...actions }: RowProps) {
  const label = blockLabel(row);
  return (
    <li className="rounded-control">
      <div className="flex items-center rounded-control hover:bg-hover">
        <button
          type="button"
          aria-expanded={expanded}
          onClick={() => onToggle(row.id)}
          className="flex h-9 min-w-0 flex-1 items-center gap-2 rounded-control px-2 text-left"
        >
          <SiteIcon lookupDomain={hostFromUrl(row.url)} appName={row.app_name} fallbackLabel={label} />
          <span title={label} className={cx('truncate', expanded && 'font-medium')}>
            {label}
          </span>
          <time className="tabular ml-auto shrink-0 text-12 text-soft">
            {brief ?? formatLocalTime(row.occurred_at)}
          </time>
        </button>
        {!expanded && !brief && <AppActions row={row} added={added} {...actions} />}
      </div>
      {expanded && <BlockEventDetail row={row} added={added} {...actions} />}
    </li>
  );
}
