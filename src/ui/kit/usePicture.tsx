import { type ReactNode, useState } from 'react';

/** The picture at an address; null where there is none or it doesn't load. */
export function usePicture(url: string | null | undefined, className: string): ReactNode {
  const [failedUrl, setFailedUrl] = useState<string>();
  if (!url || url === failedUrl) return null;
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

/** Google's other hosts serve what anybody has put there. */
const GOOGLE_PICTURE = /^https:\/\/lh[3-6]\.googleusercontent\.com\//;

/**
 * A person's picture. They can have it lie at any address, whose server would then learn who looks at them, and when: so
 * only the one that came with a Google sign-in is loaded.
 */
export const usePersonPicture = (url: string | null | undefined, className: string): ReactNode =>
  usePicture(GOOGLE_PICTURE.test(url ?? '') ? url : null, className);
