import { Unlink } from 'lucide-react';
import { useState } from 'react';
import type { TicketLink } from '../../bridge/channels/workItems.ts';
import { openPage } from '../openPage.ts';

export type { TicketLink };

const chip =
  'tabular inline-flex h-7 items-center rounded-control border border-line px-2 font-medium text-12 text-soft';

/** Opens the ticket's page; a second press on the small button takes the link away. */
export function TicketChip({ link, onUnlink }: { link: TicketLink; onUnlink?: (groupKey: string) => void }) {
  const [armed, setArmed] = useState(false);
  const { item_key: key, item_url: url } = link;
  return (
    <span className="inline-flex shrink-0 items-center gap-1">
      <button
        type="button"
        title={url ? `Open ${key}` : key}
        onClick={() => url && openPage(url)}
        className={`${chip} ${url ? 'hover:bg-hover hover:text-text' : ''}`}
      >
        <span className="max-w-48 truncate">{key}</span>
      </button>
      {onUnlink &&
        (armed ? (
          <button
            type="button"
            onClick={() => {
              setArmed(false);
              onUnlink(link.group_key);
            }}
            onBlur={() => setArmed(false)}
            className={`${chip} text-bad hover:bg-hover`}
          >
            Unlink
          </button>
        ) : (
          <button
            type="button"
            title="Not this ticket"
            aria-label="Unlink this ticket"
            onClick={() => setArmed(true)}
            className="grid size-7 place-items-center rounded-control text-faint hover:bg-hover hover:text-text"
          >
            <Unlink aria-hidden className="size-3.5" />
          </button>
        ))}
    </span>
  );
}
