import { type ReactNode, useState } from 'react';

/**
 * Whether an address that somebody else gave as their picture may be loaded. One of a shared folder would have Windows
 * offer the person's password to its computer.
 */
const isPictureAddress = (url: string | null | undefined): url is string =>
  /^(?:https?:\/\/|data:)/i.test(url ?? '');

/** The picture at an address that somebody gave; null where there is none or it doesn't load. */
export function usePicture(url: string | null | undefined, className: string): ReactNode {
  const [failedUrl, setFailedUrl] = useState<string>();
  if (!isPictureAddress(url) || url === failedUrl) return null;
  return (
    <img
      src={url}
      alt=""
      referrerPolicy="no-referrer"
      draggable={false}
      onError={() => setFailedUrl(url)}
      className={className}
    />
  );
}
