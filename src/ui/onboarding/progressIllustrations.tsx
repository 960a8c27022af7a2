import { Check, Globe, UserRound } from 'lucide-react';
import type { ReactNode } from 'react';
import { cx } from '../kit/index.ts';
import { LOGO_URL } from '../product/index.ts';
import { ACCOUNT_BENEFITS } from './illustrations.ts';

const RINGS = [
  { size: 'size-72', litFrom: 0.33, lit: 'border-good/30' },
  { size: 'size-56', litFrom: 0.66, lit: 'border-good/55' },
  { size: 'size-40', litFrom: 1, lit: 'border-good bg-good/10' },
];

/** Three rings that light up from the outside in as `share` grows to 1. */
function Rings({ share, caption, children }: { share: number; caption: ReactNode; children: ReactNode }) {
  return (
    <figure className="flex flex-col items-center gap-8 text-center">
      <div className="grid place-items-center *:col-start-1 *:row-start-1">
        {RINGS.map(({ size, litFrom, lit }) => (
          <span
            key={size}
            className={cx(
              'rounded-full border-2 transition-colors duration-200',
              size,
              share >= litFrom ? lit : 'border-line',
            )}
          />
        ))}
        <div className={cx(share === 1 && 'text-good')}>{children}</div>
      </div>
      <figcaption className={cx('h-11 text-15', share === 1 ? 'text-good' : 'text-soft')}>
        {caption}
      </figcaption>
    </figure>
  );
}

function Count({ count, total, word }: { count: number; total: number; word: string }) {
  return (
    <>
      <p className="tabular font-semibold text-28">
        {count}/{total}
      </p>
      <p className={cx(count < total && 'text-soft')}>{word}</p>
    </>
  );
}

export function PermissionRings({ enabledCount, total }: { enabledCount: number; total: number }) {
  const isReady = enabledCount === total;
  const word = isReady ? 'Ready' : enabledCount > 0 ? 'Active' : 'Not set up';
  return (
    <Rings
      share={enabledCount / total}
      caption={isReady ? 'All set' : 'Some of these are required for tracking.'}
    >
      <Count count={enabledCount} total={total} word={word} />
    </Rings>
  );
}

export function ExtensionIllustration(props: {
  connectedCount: number;
  totalSupported: number;
  allConnected: boolean;
}) {
  const { connectedCount, totalSupported } = props;
  if (props.allConnected && totalSupported > 0) {
    const caption = (
      <>
        <span className="mb-1 block font-medium">All browsers connected</span>
        <span className="text-13 text-soft">Website tracking is active</span>
      </>
    );
    return (
      <Rings share={1} caption={caption}>
        <Check aria-hidden className="size-14 animate-appear" />
      </Rings>
    );
  }
  if (connectedCount === 0) {
    return (
      <Rings share={0} caption="Searching for extensions...">
        <Globe aria-hidden strokeWidth={1.25} className="size-14 text-soft" />
      </Rings>
    );
  }
  return (
    <Rings
      share={Math.max(RINGS[0].litFrom, connectedCount / totalSupported)}
      caption={`${connectedCount} of ${totalSupported} browsers connected`}
    >
      <Count count={connectedCount} total={totalSupported} word="Connected" />
    </Rings>
  );
}

export function AccountIllustration() {
  return (
    <figure className="w-90 rounded-dialog border border-line bg-card">
      <figcaption className="flex items-center gap-3 border-line border-b p-5">
        <img src={LOGO_URL} alt="" className="size-9" />
        <span>
          <span className="block font-semibold text-15">Your setup</span>
          <span className="text-soft">Ready to save</span>
        </span>
      </figcaption>
      <ul className="flex flex-col gap-4 p-5">
        {ACCOUNT_BENEFITS.map(({ Icon, label }) => (
          <li key={label} className="flex items-center gap-3">
            <Icon aria-hidden className="size-4 text-accent" />
            {label}
            <span className="ml-auto h-2 w-20 rounded-full bg-hover" />
          </li>
        ))}
      </ul>
      <div className="flex items-center gap-3 border-line border-t p-5">
        <span className="grid size-9 place-items-center rounded-full bg-hover">
          <UserRound aria-hidden className="size-4 text-soft" />
        </span>
        <p className="flex-1">
          <span className="block font-medium">Account</span>
          <span className="text-12 text-soft">Sign in to save your profile</span>
        </p>
        <span className="size-2 rounded-full bg-accent" />
      </div>
    </figure>
  );
}
