import { LOGO_URL } from '../product/index.ts';
import { CATEGORY_COLORS, drawnColor } from '../surfaces/index.ts';
import { formatMinuteOfDay, formatMonthDay, WEEKDAY_NAMES } from '../time/index.ts';
import { WELCOME_DAY_AXIS, WELCOME_DAY_BLOCKS } from './illustrations.ts';
import { useOnboardingV2 } from './onboardingContext.ts';
import { OnboardingStepFooter, OnboardingStepLayout } from './StepLayout.tsx';
import { StepHeading } from './stepParts.tsx';
import { captureStepCompleted } from './steps.ts';

const { startHour, endHour, hourPx } = WELCOME_DAY_AXIS;
const BLOCK_STAGGER_MS = 90;
const pxOf = (minutes: number) => (minutes / 60) * hourPx;

/** A day as the timeline will show it. */
export function WelcomeTimelineIllustration() {
  const today = new Date();
  const date = `${WEEKDAY_NAMES[today.getDay()]}, ${formatMonthDay(today)}`;
  const hours = Array.from({ length: endHour - startHour + 1 }, (_, index) => startHour + index);
  return (
    <figure aria-label="A sample day on the timeline" className="w-105">
      <figcaption className="mb-5 flex items-baseline gap-2.5">
        <span className="font-semibold text-15">Today</span>
        <span className="text-soft">{date}</span>
      </figcaption>
      <div aria-hidden className="relative ml-16" style={{ height: (endHour - startHour) * hourPx }}>
        {hours.map((hour) => (
          <span
            key={hour}
            className="absolute inset-x-0 border-line border-t"
            style={{ top: (hour - startHour) * hourPx }}
          >
            <span className="tabular absolute -top-2 right-full mr-3 whitespace-nowrap text-11 text-faint">
              {formatMinuteOfDay(hour * 60)}
            </span>
          </span>
        ))}
        {WELCOME_DAY_BLOCKS.map(({ title, start, end, category, column }, index) => (
          <span
            key={title}
            className="absolute animate-rise overflow-hidden rounded-[4px] border-l-3 px-2 py-1 font-medium text-12"
            style={{
              top: pxOf(start - startHour * 60),
              height: pxOf(end - start) - 1,
              left: column === 1 ? '50%' : 0,
              width: column === undefined ? '100%' : 'calc(50% - 1px)',
              borderColor: drawnColor(CATEGORY_COLORS[category]),
              background: `color-mix(in srgb, ${drawnColor(CATEGORY_COLORS[category])} 30%, var(--side))`,
              animationDelay: `${index * BLOCK_STAGGER_MS}ms`,
            }}
          >
            <span className="line-clamp-2">{title}</span>
          </span>
        ))}
      </div>
    </figure>
  );
}

/** Says what the program does. */
export function WelcomeStep() {
  const { goNext, skipOnboarding } = useOnboardingV2();
  const begin = () => {
    captureStepCompleted('hook');
    goNext();
  };
  return (
    <OnboardingStepLayout
      layout="split"
      hideBack
      rightPanel={<WelcomeTimelineIllustration />}
      footer={
        <OnboardingStepFooter
          nextLabel="Begin setup (2 min)"
          onNext={begin}
          secondaryAction={{ label: 'Skip setup (not recommended)', onClick: skipOnboarding }}
        />
      }
    >
      <p className="mb-10 flex items-center gap-2.5 font-bold text-15">
        <img src={LOGO_URL} alt="" className="size-7" />
        Workmosaic
      </p>
      <StepHeading
        eyebrow="Welcome to Workmosaic"
        title={'Your\u00a0working\u00a0day, as\u00a0a\u00a0timeline'}
      >
        Workmosaic reads the apps and sites you use and turns your day into tasks with hours.
      </StepHeading>
    </OnboardingStepLayout>
  );
}
