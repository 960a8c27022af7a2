import { browserGapTexts } from '@workmosaic/shared';
import { Check, Mail } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { BrowserIcon } from '../browsers/index.ts';
import { Button } from '../kit/index.ts';
import { SafariSetupGuide } from '../safariGuide/index.ts';
import { useSettingsState } from '../state/index.ts';
import { type BrowserGapItem, gapEvent, installAction } from './browserGaps.ts';
import { DAILY_EMAIL_TEXT, turnOnDailyEmail } from './dailyEmail.ts';
import { NudgeToast, useMayAsk } from './NudgeToast.tsx';
import { EMAIL_REMINDER_MIN_AGE_MS, SETUP_TOASTS_DISMISSED, todayDateKey } from './session.ts';
import { useSetupNudgePatch } from './useSetupNudgePatch.ts';
import { type SetupNudges, useSetupNudges } from './useSetupNudges.ts';

const TURNED_ON_MS = 2500;
const EMAIL = 'daily_email';

type Nudge = BrowserGapItem | typeof EMAIL;

const eventOf = (nudge: Nudge) => (nudge === EMAIL ? { item: EMAIL } : gapEvent(nudge));

/** The nudge that may show now: each browser without its extension once a day, then the daily e-mail once ever. */
function dueNudge(nudges: SetupNudges, today: string, nowMs: number): Nudge | undefined {
  const { browserGapItems, nudgeState, signedIn, dailyEmailOn, onboardingCompletedAt } = nudges;
  if (!browserGapItems) return undefined;
  const gap = browserGapItems.find(
    ({ key, browser }) =>
      !SETUP_TOASTS_DISMISSED.has(key) && nudgeState.browser_gap_last_toast?.[browser] !== today,
  );
  if (gap) return gap;
  const wasMentioned = Boolean(nudgeState.daily_email_reminder_shown_at) || SETUP_TOASTS_DISMISSED.has(EMAIL);
  const isSettledIn =
    onboardingCompletedAt !== null && nowMs - onboardingCompletedAt >= EMAIL_REMINDER_MIN_AGE_MS;
  return signedIn && !dailyEmailOn && !wasMentioned && isSettledIn ? EMAIL : undefined;
}

/** One toast at a time. They wait while Accessibility is missing, whose own toast has the corner. */
export function SetupToasts({ suspended = false }: { suspended?: boolean }) {
  const nudges = useSetupNudges();
  const patch = useSetupNudgePatch();
  const mayAsk = useMayAsk();
  const [slot, setSlot] = useState<Nudge>();
  const [showsGuide, setShowsGuide] = useState(false);
  const isActive =
    mayAsk &&
    !suspended &&
    !showsGuide &&
    nudges.isReady &&
    (!nudges.axApplicable || nudges.axGranted === true);

  useEffect(() => {
    if (slot || !isActive) return;
    const today = todayDateKey();
    const due = dueNudge(nudges, today, Date.now());
    if (!due) return;
    setSlot(due);
    captureEvent('setup_nudge_shown', eventOf(due));
    void patch(
      due === EMAIL
        ? { daily_email_reminder_shown_at: Date.now() }
        : { browser_gap_last_toast: { ...nudges.nudgeState.browser_gap_last_toast, [due.browser]: today } },
    );
  }, [slot, isActive, nudges, patch]);

  const { browserGapItems } = nudges;
  useEffect(() => {
    if (!slot || slot === EMAIL || browserGapItems?.some(({ key }) => key === slot.key) !== false) return;
    captureEvent('setup_nudge_resolved', gapEvent(slot));
    setSlot(undefined);
  }, [slot, browserGapItems]);

  // Nothing to turn on without an account, or once that was done on a page that hides the toast.
  const isEmailSettled = !nudges.signedIn || (nudges.dailyEmailOn && !isActive);
  useEffect(() => {
    if (slot === EMAIL && isEmailSettled) setSlot(undefined);
  }, [slot, isEmailSettled]);

  const close = useCallback(() => {
    if (slot) SETUP_TOASTS_DISMISSED.add(slot === EMAIL ? EMAIL : slot.key);
    setSlot(undefined);
  }, [slot]);

  if (showsGuide) return <SafariSetupGuide onClose={() => setShowsGuide(false)} />;
  if (!isActive || !slot) return null;
  const answers = {
    onDone: close,
    onDismiss() {
      captureEvent('setup_nudge_dismissed', eventOf(slot));
      close();
    },
  };
  if (slot === EMAIL) return <EmailToast {...answers} />;
  return <BrowserToast key={slot.key} gap={slot} showSafariGuide={() => setShowsGuide(true)} {...answers} />;
}

interface Answers {
  onDone(): void;
  onDismiss(): void;
}

function BrowserToast(props: Answers & { gap: BrowserGapItem; showSafariGuide(): void }) {
  const { gap, onDone, onDismiss } = props;
  const action = installAction(gap, props.showSafariGuide);
  const install = () => {
    captureEvent('setup_nudge_action', gapEvent(gap));
    Promise.resolve(action?.run()).catch((error) => console.error('[SetupToasts]', error));
    onDone();
  };
  return (
    <NudgeToast
      icon={<BrowserIcon src={gap.iconSrc} />}
      {...browserGapTexts(gap.displayName, gap.gapSec)}
      onDismiss={onDismiss}
    >
      {action && (
        <Button size="small" onClick={install}>
          {action.label}
        </Button>
      )}
    </NudgeToast>
  );
}

function EmailToast({ onDone, onDismiss }: Answers) {
  const settings = useSettingsState();
  const [busy, setBusy] = useState(false);
  const isOn = !busy && settings.settings.daily_email_enabled === true;
  useEffect(() => {
    if (!isOn) return;
    const timer = setTimeout(onDone, TURNED_ON_MS);
    return () => clearTimeout(timer);
  }, [isOn, onDone]);

  const turnOn = async () => {
    captureEvent('setup_nudge_action', eventOf(EMAIL));
    setBusy(true);
    await turnOnDailyEmail(settings);
    setBusy(false);
  };
  return (
    <NudgeToast
      icon={<Mail />}
      title="Get your day in your inbox"
      body={DAILY_EMAIL_TEXT}
      onDismiss={onDismiss}
    >
      {isOn ? (
        <p role="status" className="flex items-center gap-1 font-medium text-good">
          <Check aria-hidden className="size-4" />
          Turned on
        </p>
      ) : (
        <Button size="small" busy={busy} onClick={turnOn}>
          Turn on
        </Button>
      )}
    </NudgeToast>
  );
}
