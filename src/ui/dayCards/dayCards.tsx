import type { ReactNode } from 'react';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { blockLabel, EmptyDayBlocks } from '../blocking/index.ts';
import { isHttpUrl } from '../browsers/index.ts';
import { Button, Card, FailedRead, Placeholder } from '../kit/index.ts';
import { openPage } from '../openPage.ts';
import { SiteIcon } from '../siteIcons/index.ts';
import { ColorDot, drawnColor, formatSeconds, hostFromUrl } from '../surfaces/index.ts';
import { formatLocalTime } from '../time/index.ts';
import type { DaySummary } from '../timeline/index.ts';
import type { Request } from '../useRequest.ts';

export const HOME_TOP_SURFACES = 8;
const HOME_LEGEND_ROWS = 5;
const HOME_BLOCK_ROWS = 4;

interface DayCardProps {
  caption: string;
  /** The card's data; its failure takes the place of the content. */
  request?: Pick<Request<unknown>, 'failed' | 'refresh'>;
  onViewAll?: () => void;
  children?: ReactNode;
}

/** A card about the day under its caption. */
export function DayCard({ caption, request, onViewAll, children }: DayCardProps) {
  return (
    <Card role="region" aria-label={caption}>
      <header className="mb-2 flex h-7 items-center justify-between">
        <h2 className="font-medium text-12 text-soft">{caption}</h2>
        {onViewAll && (
          <Button look="quiet" size="small" className="-mr-2" onClick={onViewAll}>
            View all
          </Button>
        )}
      </header>
      {request?.failed ? <FailedRead onRetry={request.refresh} /> : children}
    </Card>
  );
}

interface SummaryCardProps {
  summary: Request<DaySummary>;
  countsElsewhere?: boolean;
}

/** Of a day that shows work and counts none. */
export const COUNTS_ELSEWHERE = 'This work counts on the day it began.';

const NothingYet = ({ summary, countsElsewhere }: SummaryCardProps) =>
  summary.answer ? (
    <p className="text-soft">{countsElsewhere ? COUNTS_ELSEWHERE : 'Nothing tracked yet today.'}</p>
  ) : (
    <Placeholder className="h-5" />
  );

export function TopAppsCard(props: SummaryCardProps) {
  const { summary } = props;
  const surfaces = summary.answer?.topSurfaces ?? [];
  return (
    <DayCard caption="Top apps & websites" request={summary}>
      {surfaces.length === 0 && <NothingYet {...props} />}
      <ul className="flex flex-col gap-2">
        {surfaces.map(({ key, label, color, seconds, frac }) => (
          <li key={key}>
            <span className="flex justify-between gap-3">
              <span className="truncate" title={label}>
                {label}
              </span>
              <span className="tabular shrink-0 text-soft">{formatSeconds(seconds)}</span>
            </span>
            <span
              aria-hidden
              className="mt-1 block h-1 rounded-full"
              style={{ width: `${Math.max(3, frac * 100)}%`, background: drawnColor(color) }}
            />
          </li>
        ))}
      </ul>
    </DayCard>
  );
}

export function TimeByCategoryCard(props: SummaryCardProps) {
  const { summary } = props;
  const categories = summary.answer?.categories ?? [];
  return (
    <DayCard caption="Time by category" request={summary}>
      {categories.length === 0 ? (
        <NothingYet {...props} />
      ) : (
        <>
          <div aria-hidden className="flex h-2.5 gap-px overflow-hidden rounded-full">
            {categories.map(({ key, label, color, seconds, frac }) => (
              <span
                key={key}
                title={`${label} · ${formatSeconds(seconds)}`}
                style={{ width: `${Math.max(1, frac * 100)}%`, background: drawnColor(color) }}
              />
            ))}
          </div>
          <ul className="mt-3 flex flex-col gap-1">
            {categories.slice(0, HOME_LEGEND_ROWS).map(({ key, label, color, seconds }) => (
              <li key={key} className="flex items-center gap-2">
                <ColorDot color={color} />
                {label}
                <span className="tabular ml-auto text-soft">{formatSeconds(seconds)}</span>
              </li>
            ))}
          </ul>
        </>
      )}
    </DayCard>
  );
}

/** One blocked distraction; a page opens in the browser when it is pressed. */
export function BlockedRow({ row }: { row: BlockRow }) {
  const label = blockLabel(row);
  const look = 'flex h-8 w-full items-center gap-2 rounded-control px-2 text-left';
  const inside = (
    <>
      <SiteIcon lookupDomain={hostFromUrl(row.url)} appName={row.app_name} fallbackLabel={label} />
      <span className="truncate">{label}</span>
      <time className="tabular ml-auto shrink-0 text-12 text-soft">{formatLocalTime(row.occurred_at)}</time>
    </>
  );
  const { url } = row;
  if (!isHttpUrl(url)) {
    return (
      <span title={label} className={look}>
        {inside}
      </span>
    );
  }
  return (
    <button type="button" title={url} onClick={() => openPage(url)} className={`${look} hover:bg-hover`}>
      {inside}
    </button>
  );
}

export function DistractionsBlockedCard(props: {
  blocks: Request<readonly BlockRow[]>;
  onViewAll: () => void;
}) {
  const rows = props.blocks.answer ?? [];
  return (
    <DayCard caption="Distractions blocked" request={props.blocks} onViewAll={props.onViewAll}>
      {rows.length === 0 && <EmptyDayBlocks />}
      <ul className="-mx-2">
        {rows.slice(0, HOME_BLOCK_ROWS).map((row) => (
          <li key={row.id}>
            <BlockedRow row={row} />
          </li>
        ))}
      </ul>
    </DayCard>
  );
}
