import { ArrowUpRight } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { cx } from '../kit/index.ts';
import { SiteIcon } from '../siteIcons/index.ts';
import { appDisplayName } from '../surfaces/index.ts';
import { type DonePlace, openPlace } from './places.ts';

const look = 'flex min-w-0 items-center gap-1.5 rounded-control px-2 text-12 text-soft';

const openTip = ({ open }: DonePlace): string | undefined =>
  open ? ('url' in open ? open.url : `Open ${appDisplayName(open.app)}`) : undefined;

function PlaceShape(props: { place: DonePlace; tip?: string; className: string; children: ReactNode }) {
  const { place, tip, className, children } = props;
  if (!place.open) {
    return (
      <span title={tip} className={cx(look, className)}>
        {children}
      </span>
    );
  }
  const open = (event: MouseEvent) => {
    event.stopPropagation();
    void openPlace(place);
  };
  return (
    <button
      type="button"
      title={openTip(place)}
      onClick={open}
      className={cx(look, className, 'hover:bg-hover hover:text-text')}
    >
      {children}
    </button>
  );
}

/** One place of a piece of finished work, in the list under it. */
export function DonePlaceButton({ place }: { place: DonePlace }) {
  const { label, where, domain, app } = place;
  return (
    <PlaceShape place={place} className="h-7 w-full text-left">
      <SiteIcon lookupDomain={domain} appName={app} fallbackLabel={where || label} />
      <span className="truncate">{label}</span>
      {where && where !== label && <span className="shrink-0 text-faint">{where}</span>}
      {place.open && <ArrowUpRight aria-hidden className="ml-auto size-3.5 shrink-0" />}
    </PlaceShape>
  );
}

/** One place of a piece of finished work, beside others in its row. */
export function TaskPlaceChip({ place }: { place: DonePlace }) {
  const { label, where, domain, app } = place;
  const tip = where && where !== label ? `${label} · ${where}` : label;
  return (
    <PlaceShape place={place} tip={tip} className="h-7 max-w-48 border border-line">
      <SiteIcon lookupDomain={domain} appName={app} fallbackLabel={where || label} />
      <span className="truncate">{label}</span>
    </PlaceShape>
  );
}
