import { useState } from 'react';
import { cx } from '../kit/index.ts';
import { pageValues } from '../product/index.ts';
import {
  FAILED_APP_ICONS,
  FAILED_FAVICON_HOSTS,
  faviconLetter,
  faviconTone,
  isPublicHost,
} from './favicons.ts';

const tones: Record<string, string> = {
  a: '#546e7a',
  b: '#3949ab',
  c: '#00695c',
  d: '#ad1457',
  e: '#6d4c41',
};

export function LetterFavicon({ label }: { label: string }) {
  const tone = faviconTone(label);
  return (
    <span
      aria-hidden
      data-tone={tone}
      style={{ background: tones[tone] }}
      className="favicon grid size-4 shrink-0 place-items-center rounded-[4px] font-semibold text-11 text-[#fff] leading-none"
    >
      {faviconLetter(label)}
    </span>
  );
}

interface SiteIconProps {
  lookupDomain?: string | null;
  appName?: string | null;
  fallbackLabel: string;
  className?: string;
}

/** The picture of a site, else of an application, else a letter. A failed picture isn't asked for again. */
export function SiteIcon({ lookupDomain, appName, fallbackLabel, className }: SiteIconProps) {
  const [, redraw] = useState(0);
  const picture = pictureOf(lookupDomain, appName);
  if (!picture) return <LetterFavicon label={fallbackLabel} />;
  return (
    <img
      alt=""
      src={picture.src}
      onError={() => {
        picture.failed.add(picture.name);
        redraw((count) => count + 1);
      }}
      className={cx('size-4 shrink-0 rounded-[4px]', className)}
    />
  );
}

function pictureOf(domain?: string | null, appName?: string | null) {
  if (domain) {
    // Asking a service for pictures tells it which sites the person visits: it takes a maker's choice to do so.
    if (!pageValues.faviconService || FAILED_FAVICON_HOSTS.has(domain)) return undefined;
    if (!isPublicHost(domain)) return undefined;
    return {
      src: pageValues.faviconService.replace('{host}', encodeURIComponent(domain)),
      name: domain,
      failed: FAILED_FAVICON_HOSTS,
    };
  }
  if (!appName || FAILED_APP_ICONS.has(appName)) return undefined;
  return {
    src: `wm-appicon://icon/${encodeURIComponent(appName)}`,
    name: appName,
    failed: FAILED_APP_ICONS,
  };
}
