import { Globe } from 'lucide-react';

/** A browser's logo, or a globe for one that has none here. */
export function BrowserIcon({ src }: { src: string | undefined }) {
  return src ? (
    <img src={src} alt="" draggable={false} className="size-6 shrink-0" />
  ) : (
    <Globe aria-hidden className="size-6 shrink-0 text-faint" strokeWidth={1.5} />
  );
}
