import { useState } from 'react';
import { cx } from './cx.ts';
import { isPictureAddress } from './isPictureAddress.ts';

/** A person's picture, else the first letter of their name. `className` gives its size. */
export function Avatar(props: { name: string; url?: string | null; className?: string }) {
  const { name, url, className = 'size-8' } = props;
  const [brokenUrl, setBrokenUrl] = useState<string>();
  if (isPictureAddress(url) && url !== brokenUrl) {
    return (
      <img
        src={url}
        alt=""
        referrerPolicy="no-referrer"
        draggable={false}
        onError={() => setBrokenUrl(url)}
        className={cx('shrink-0 rounded-full', className)}
      />
    );
  }
  return (
    <span
      aria-hidden
      className={cx(
        'grid shrink-0 place-items-center rounded-full bg-hover font-semibold text-12',
        className,
      )}
    >
      {[...name][0]?.toUpperCase()}
    </span>
  );
}
