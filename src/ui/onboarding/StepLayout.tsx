import { ArrowLeft, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, cx } from '../kit/index.ts';
import { LOGO_URL } from '../product/index.ts';
import { useOnboardingV2 } from './onboardingContext.ts';
import { ONBOARDING_STEP_GROUPS } from './steps.ts';

/** Where on the way the person is. */
export function OnboardingStepNav() {
  const { currentStep } = useOnboardingV2();
  return (
    <ol aria-label="Steps" className="flex items-center justify-center gap-2 font-medium text-12">
      {ONBOARDING_STEP_GROUPS.map(({ label, steps }, index) => {
        const isCurrent = steps.some((step) => step === currentStep);
        const isDone = steps.every((step) => step < currentStep);
        return (
          <li key={label} aria-current={isCurrent ? 'step' : undefined} className="flex items-center gap-2">
            {index > 0 && <ChevronRight aria-hidden className="size-3.5 text-faint" />}
            <span className={isCurrent ? 'text-text' : isDone ? 'text-soft' : 'text-faint'}>{label}</span>
          </li>
        );
      })}
    </ol>
  );
}

interface OnboardingStepFooterProps {
  onNext: () => void;
  nextLabel?: string;
  nextDisabled?: boolean;
  secondaryAction?: { label: string; onClick: () => void };
  /** A line under the button. */
  note?: string;
}

export function OnboardingStepFooter(props: OnboardingStepFooterProps) {
  const { isAnimating } = useOnboardingV2();
  return (
    <footer className="flex min-h-20 flex-col gap-2">
      <Button
        look="primary"
        size="large"
        className="w-full"
        disabled={isAnimating || props.nextDisabled}
        onClick={props.onNext}
      >
        {props.nextLabel ?? 'Continue'}
      </Button>
      {props.secondaryAction && (
        <Button
          look="quiet"
          className="w-full text-faint"
          disabled={isAnimating}
          onClick={props.secondaryAction.onClick}
        >
          {props.secondaryAction.label}
        </Button>
      )}
      {props.note && <p className="py-2 text-center text-12 text-faint">{props.note}</p>}
    </footer>
  );
}

interface OnboardingStepLayoutProps {
  children: ReactNode;
  footer?: ReactNode;
  layout?: 'centered' | 'split' | 'narrow';
  /** The picture of a split screen. */
  rightPanel?: ReactNode;
  hideNav?: boolean;
  hideBack?: boolean;
  onBack?: () => void;
  wide?: boolean;
}

/** The button that led here is gone; the keyboard and a screen reader go on from the new content. */
const takeFocus = (content: HTMLElement | null) => void content?.focus({ preventScroll: true });

/** The frame of a step: the way so far, a way back, the content, and the way on. */
export function OnboardingStepLayout(props: OnboardingStepLayoutProps) {
  const { layout = 'centered', hideNav = false, hideBack = false } = props;
  const { currentStep, isAnimating, goBack } = useOnboardingV2();
  const moving = cx(
    'transition-opacity duration-200 ease-calm',
    isAnimating ? 'opacity-0' : 'animate-appear',
  );
  const back = !hideBack && currentStep > 0 && (
    <Button
      look="quiet"
      icon={<ArrowLeft />}
      disabled={isAnimating}
      onClick={props.onBack ?? goBack}
      className="-ml-3 self-start"
    >
      Back
    </Button>
  );

  if (layout === 'split') {
    return (
      <main className="flex h-full">
        <div className="drag fixed inset-x-0 top-0 h-8" />
        <section className="flex w-[42%] flex-col gap-4 px-12 pt-14 pb-6">
          <div className="self-start">{!hideNav && <OnboardingStepNav />}</div>
          {back}
          <div
            ref={takeFocus}
            tabIndex={-1}
            className="-mx-6 flex min-h-0 flex-1 flex-col overflow-y-auto py-1 pr-3.5 pl-6 outline-none [scrollbar-gutter:stable]"
          >
            <div className={cx(!back && 'my-auto', moving)}>{props.children}</div>
          </div>
          {props.footer}
        </section>
        <div className="grid flex-1 place-items-center overflow-hidden border-line border-l bg-side">
          {props.rightPanel ? (
            <div className={moving}>{props.rightPanel}</div>
          ) : (
            <img src={LOGO_URL} alt="" className="size-16 opacity-20" />
          )}
        </div>
      </main>
    );
  }
  const width = layout === 'centered' ? (props.wide ? 'max-w-265' : 'max-w-160') : 'max-w-135';
  return (
    <main className="flex h-full flex-col items-center overflow-y-auto px-8 pt-14 pb-12">
      <div className="drag fixed inset-x-0 top-0 h-8" />
      {!hideNav && <OnboardingStepNav />}
      <div className={cx('my-auto flex w-full flex-col gap-8 pt-6', width)}>
        {back}
        <div ref={takeFocus} tabIndex={-1} className={cx('outline-none', moving)}>
          {props.children}
        </div>
        {props.footer}
      </div>
    </main>
  );
}
