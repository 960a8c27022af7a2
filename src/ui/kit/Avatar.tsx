import { cx } from './cx.ts';
import { usePersonPicture } from './usePicture.tsx';

/** A person's picture, else the first letter of their name. `className` gives its size. */
export function Avatar(props: { name: string; url?: string | null; className?: string }) {
  const { name, url, className = 'size-8' } = props;
  const picture = usePersonPicture(url, cx('shrink-0 rounded-full', className));
  return (
    picture ?? (
      <span
        aria-hidden
        className={cx(
          'grid shrink-0 place-items-center rounded-full bg-hover font-semibold text-12',
          className,
        )}
      >
        {[...name][0]?.toUpperCase()}
      </span>
    )
  );
}
