import { formatCount } from '@workmosaic/shared';
import type { ReactNode } from 'react';
import { cx, usePersonPicture, usePicture } from '../kit/index.ts';
import { formatActiveDuration } from '../time/index.ts';
import { initialsOf, type MemberPresence, nameHue } from './people.ts';

/** The text is a shade stronger than the accent, which would be too pale on its own tint. */
const SOFT_ORANGE = 'bg-accent/12 text-[color-mix(in_srgb,var(--accent)_85%,var(--text))]';

/** Yellows, greens and cyans are darker, or white initials could not be read on them. */
function colourOf(id: string): string {
  const hue = nameHue(id);
  return `hsl(${hue} 48% ${hue > 20 && hue < 208 ? 32 : 44}%)`;
}

export interface AvatarPerson {
  /** The user id gives a person their colour; without one the avatar is neutral. */
  id?: string | null;
  name?: string;
  src?: string | null;
}

/** `children` stand in place of the initials. */
export function TeamAvatar(
  props: AvatarPerson & { className?: string; title?: string; children?: ReactNode },
) {
  const { id, name = '', src, className = 'size-8', title, children } = props;
  const picture = usePersonPicture(src, 'size-full object-cover');
  const isColoured = id && !picture;
  return (
    <span
      aria-hidden
      title={title}
      style={isColoured ? { background: colourOf(id) } : undefined}
      className={cx(
        'grid shrink-0 place-items-center overflow-hidden rounded-full font-semibold text-11 [&_svg]:size-4',
        isColoured ? 'text-[#fff]' : 'bg-[color-mix(in_srgb,var(--text)_9%,var(--card))] text-soft',
        className,
      )}
    >
      {picture ?? children ?? initialsOf(name)}
    </span>
  );
}

/** The first few people, and the number of the rest. */
export function AvatarStack({
  people,
  limit,
  size = 'size-8',
}: {
  people: readonly AvatarPerson[];
  limit: number;
  size?: string;
}) {
  return (
    <span className="flex shrink-0 gap-0.5">
      {people.slice(0, limit).map((person) => (
        <TeamAvatar key={person.id} {...person} title={person.name} className={size} />
      ))}
      {people.length > limit && (
        <TeamAvatar className={cx(size, 'w-auto! min-w-6 px-1.5')}>
          +{formatCount(people.length - limit)}
        </TeamAvatar>
      )}
    </span>
  );
}

export function TeamLogo({
  name,
  logoUrl,
  size = 42,
}: {
  name: string;
  logoUrl?: string | null;
  size?: number;
}) {
  const picture = usePicture(logoUrl, 'size-full object-contain');
  return (
    <span
      aria-hidden
      style={{ width: size, height: size, borderRadius: size / 4, fontSize: size > 38 ? 14 : 12 }}
      className={cx(
        'grid shrink-0 place-items-center overflow-hidden font-semibold',
        picture ? 'bg-hover' : SOFT_ORANGE,
      )}
    >
      {picture ?? initialsOf(name)}
    </span>
  );
}

const chipLooks = {
  orange: SOFT_ORANGE,
  amber: 'bg-[hsl(38_92%_50%/0.12)] text-[color-mix(in_srgb,var(--warn)_90%,var(--text))]',
  muted: 'bg-hover text-soft',
};

/** Orange marks the owner; amber marks what is pending or paused. */
export function RoleChip({
  tone = 'muted',
  children,
}: {
  tone?: keyof typeof chipLooks;
  children: ReactNode;
}) {
  return (
    <span
      className={cx(
        'shrink-0 whitespace-nowrap rounded-full px-2 py-0.5 font-medium text-11',
        chipLooks[tone],
      )}
    >
      {children}
    </span>
  );
}

const dotLooks = { green: 'bg-good', amber: 'bg-warn', gray: 'bg-faint/50' };

/** A colour beside the words that say the same: screen readers pass it over. */
export function StatusDot({ tone }: { tone: MemberPresence['tone'] }) {
  return <span aria-hidden className={cx('inline-block size-[7px] shrink-0 rounded-full', dotLooks[tone])} />;
}

/** A bar for each day, given in active seconds. */
export function ActivitySparkline({ days }: { days?: readonly number[] }) {
  if (!days) return null;
  const scale = Math.max(1, ...days);
  const summary = `${formatActiveDuration(days.reduce((sum, day) => sum + day, 0))} active in the last 7 days`;
  return (
    <span
      role="img"
      aria-label={summary}
      title={summary}
      className="flex h-[18px] w-[52px] items-end gap-0.5"
    >
      {days.map((seconds, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: the position is the day
          key={index}
          style={{ height: `${Math.max(8, (seconds / scale) * 100)}%` }}
          className={cx('w-[5px] rounded-[1px]', seconds > 0 ? 'bg-soft/55' : 'bg-soft/15')}
        />
      ))}
    </span>
  );
}
