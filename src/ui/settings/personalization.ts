import { dailyEmailTime } from '@workmosaic/shared';
import { Monitor, Moon, Sun } from 'lucide-react';
import { BLOCKER_IMAGES } from '../blocker/index.ts';
import { formatMinuteOfDay } from '../time/index.ts';

export { dailyEmailTime };

export const THEME_OPTIONS = [
  { value: 'light', label: 'Light', icon: Sun },
  { value: 'dark', label: 'Dark', icon: Moon },
  { value: 'system', label: 'System', icon: Monitor },
] as const;

/** The groups in which the learned profile is shown. */
export const PROFILE_KINDS = [
  { kind: 'workstream', label: 'Workstreams' },
  { kind: 'person', label: 'People and clients' },
  { kind: 'term', label: 'Terms' },
] as const;

/** Four of the blocker's pictures, for the card that offers them. */
export const BLOCKER_STYLE_PREVIEWS: readonly string[] = [0, 4, 10, 16].map((index) => BLOCKER_IMAGES[index]);

/** Every whole hour from 6 to 11 in the morning. */
export const DAILY_EMAIL_TIME_OPTIONS = [6, 7, 8, 9, 10, 11].map((hour) => ({
  value: `${String(hour).padStart(2, '0')}:00`,
  label: formatMinuteOfDay(hour * 60),
}));

/** The offered hours, and before them a stored time that is none of them. */
export const dailyEmailTimeOptions = (stored: string) =>
  DAILY_EMAIL_TIME_OPTIONS.some(({ value }) => value === stored)
    ? DAILY_EMAIL_TIME_OPTIONS
    : [{ value: stored, label: stored }, ...DAILY_EMAIL_TIME_OPTIONS];

/** A time that isn't offered is shown as it stands. */
export const dailyEmailTimeLabel = (time: string): string =>
  DAILY_EMAIL_TIME_OPTIONS.find(({ value }) => value === time)?.label ?? time;
