import { openPage } from '../openPage.ts';
import { SiteIcon } from '../siteIcons/index.ts';
import { appDisplayName, formatSeconds, hostFromUrl } from '../surfaces/index.ts';
import type { ActivityItem } from '../timeline/index.ts';

/** A page or application that a task touched. */
export function ActivityRow({ item }: { item: ActivityItem }) {
  const { url, app, seconds } = item;
  const host = hostFromUrl(url);
  const appName = app ? appDisplayName(app) : '';
  const label = item.title?.trim() || url || appName || 'Untitled';
  const where = host || appName;
  const look = 'flex h-8 w-full items-center gap-2 rounded-control px-2 text-left';
  const inside = (
    <>
      <SiteIcon lookupDomain={host} appName={app} fallbackLabel={where || label} />
      <span className="truncate">{label}</span>
      <span className="shrink-0 text-12 text-faint">{where}</span>
      <span className="tabular ml-auto shrink-0 text-12 text-soft">{formatSeconds(seconds)}</span>
    </>
  );
  if (!url) {
    return (
      <div title={label} className={look}>
        {inside}
      </div>
    );
  }
  return (
    <button type="button" title={url} onClick={() => openPage(url)} className={`${look} hover:bg-hover`}>
      {inside}
    </button>
  );
}
