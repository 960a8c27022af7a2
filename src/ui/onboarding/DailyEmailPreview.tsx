import { ONE_DAY_MS } from '@workmosaic/shared';
import { cx } from '../kit/index.ts';
import { LOGO_URL, MAIL_SENDER } from '../product/index.ts';
import { dailyEmailTimeLabel } from '../settings/index.ts';
import { EMAIL_PREVIEW_BARS, EMAIL_PREVIEW_GROUPS } from './illustrations.ts';

const SUFFIXES: Partial<Record<Intl.LDMLPluralRule, string>> = { one: 'st', two: 'nd', few: 'rd' };
const FIGURES = [
  { value: '5h 47m', label: 'Worked' },
  { value: '3', label: 'Tasks done' },
  { value: '1', label: 'In progress' },
];

export function recapSubject(day: Date): string {
  const suffix = SUFFIXES[new Intl.PluralRules('en', { type: 'ordinal' }).select(day.getDate())] ?? 'th';
  return `Workmosaic Daily Recap: ${day.toLocaleDateString('en', { month: 'long' })} ${day.getDate()}${suffix}`;
}

function DayBar() {
  return (
    <div>
      <div className="flex h-4 rounded-[4px] bg-hover">
        {EMAIL_PREVIEW_BARS.map(({ share, color }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a fixed drawing
          <span key={index} className="rounded-[3px]" style={{ width: `${share}%`, background: color }} />
        ))}
      </div>
      <p className="mt-1 flex justify-between text-11 text-faint">
        <span>9 AM</span>
        <span>1 PM</span>
        <span>6 PM</span>
      </p>
    </div>
  );
}

function WorkDone() {
  return (
    <div className="flex flex-col gap-2">
      <p className="font-medium text-12 text-faint">Work done</p>
      {EMAIL_PREVIEW_GROUPS.map(({ label, time, entries }) => (
        <div key={label}>
          <p className="flex justify-between font-medium">
            {label} <span className="tabular font-normal text-soft">{time}</span>
          </p>
          {entries.map(({ title, domain, inProgress }) => (
            <div key={title} className="mt-1 flex gap-2 text-12 text-soft">
              •
              <p>
                {title}
                {inProgress && <span className="ml-2 rounded-full bg-hover px-1.5 text-11">In progress</span>}
                {domain && <span className="block text-11 text-accent">{domain}</span>}
              </p>
            </div>
          ))}
        </div>
      ))}
    </div>
  );
}

/** The e-mail that would have come this morning. */
export function DailyEmailPreview({ enabled, time }: { enabled: boolean; time: string }) {
  const yesterday = new Date(Date.now() - ONE_DAY_MS);
  const timeLabel = dailyEmailTimeLabel(time);
  return (
    <figure className="w-110">
      <div
        inert={!enabled}
        className={cx(
          'rounded-dialog border border-line bg-card transition-[opacity,filter] duration-200',
          !enabled && 'opacity-40 grayscale',
        )}
      >
        <div className="border-line border-b px-5 py-4">
          <p className="font-semibold">{recapSubject(yesterday)}</p>
          <p className="mt-2 flex items-center gap-2 text-12">
            <img src={LOGO_URL} alt="" className="size-5" />
            Workmosaic <span className="text-faint">{MAIL_SENDER}</span>
            <span className="tabular ml-auto text-soft">{timeLabel}</span>
          </p>
        </div>
        <div className="flex flex-col gap-4 px-5 py-4">
          <p className="font-semibold text-15">
            What you got done on {yesterday.toLocaleDateString('en', { weekday: 'long' })}
          </p>
          <DayBar />
          <div className="grid grid-cols-3">
            {FIGURES.map(({ value, label }, index) => (
              <p key={label} className="text-12 text-soft">
                <span
                  className={cx(
                    'tabular block font-semibold text-20',
                    index === 0 ? 'text-accent' : 'text-text',
                  )}
                >
                  {value}
                </span>
                {label}
              </p>
            ))}
          </div>
          <WorkDone />
        </div>
        <p className="border-line border-t px-5 py-3 text-11 text-faint">
          Sent daily at {timeLabel}, with the day before. Change the time or turn this off in Settings.
        </p>
      </div>
      <figcaption className="mt-4 text-center text-soft">
        {enabled ? 'A preview of what lands in your inbox' : 'No email will be sent'}
      </figcaption>
    </figure>
  );
}
