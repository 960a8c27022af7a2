import { Bell, Timer } from 'lucide-react';
import { type ButtonHTMLAttributes, type ReactNode, useEffect, useState } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Spinner } from '../kit/index.ts';
import { useGrant } from '../permissions/index.ts';
import { IS_MAC } from '../product/index.ts';
import { useOnboardingV2 } from './onboardingContext.ts';
import { SampleDay } from './SampleDay.tsx';
import { OnboardingStepFooter, OnboardingStepLayout } from './StepLayout.tsx';
import { CheckMark, StepHeading, WarningConfirmDialog, WarningSign } from './stepParts.tsx';
import { captureStepCompleted } from './steps.ts';
import { useStoredSettings } from './useStoredSettings.ts';

interface PermissionRowProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  icon: ReactNode;
  label: ReactNode;
  description: string;
  mark: ReactNode;
}

function PermissionRow({ icon, label, description, mark, ...button }: PermissionRowProps) {
  return (
    <button
      type="button"
      {...button}
      className="flex w-full items-center gap-3 rounded-card border border-line bg-card p-4 text-left transition-colors duration-150 enabled:hover:border-faint"
    >
      <span
        aria-hidden
        className="grid size-9 shrink-0 place-items-center rounded-control bg-hover text-soft *:size-4.5"
      >
        {icon}
      </span>
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{label}</span>
        <span className="text-12 text-soft">{description}</span>
      </span>
      {mark}
    </button>
  );
}

function NoticesRow() {
  const { data, updateData } = useOnboardingV2();
  const [isBusy, setBusy] = useState(false);
  const isOn = data.notificationsEnabled;
  const { answer: stored } = useStoredSettings();
  const wasConfirmed = stored?.notifications_permission_confirmed === true;
  useEffect(() => {
    if (wasConfirmed) updateData({ notificationsEnabled: true });
  }, [wasConfirmed, updateData]);
  const toggle = async () => {
    const api = desktopApi();
    if (isBusy || !api) return;
    if (isOn) {
      updateData({ notificationsEnabled: false });
      return api.updateSettings({ notifications_permission_confirmed: false }).catch(() => undefined);
    }
    setBusy(true);
    const isConfirmed = await api.permissions.confirmNotifications().catch(() => false);
    setBusy(false);
    if (isConfirmed === false) return;
    api.testNotification().catch(() => undefined);
    updateData({ notificationsEnabled: true });
  };
  return (
    <PermissionRow
      icon={<Bell />}
      label={
        <>
          Send you notifications <span className="ml-1 font-normal text-11 text-faint">Optional</span>
        </>
      }
      description="Nudges you when you drift off task"
      mark={isBusy ? <Spinner /> : <CheckMark isOn={isOn} />}
      aria-pressed={isOn}
      onClick={toggle}
    />
  );
}

function AccessibilityRow({ granted, isChecking, request }: ReturnType<typeof useGrant>) {
  const answer = granted ? <CheckMark /> : <span className="font-medium text-accent">Grant</span>;
  return (
    <PermissionRow
      icon={<Timer />}
      label={
        <>
          Track your time
          <span title="Required" className="text-accent">
            {' *'}
          </span>
        </>
      }
      description="Reads the titles of your windows."
      mark={isChecking ? <Spinner /> : answer}
      disabled={granted === true}
      onClick={request}
    />
  );
}

function AccessibilityWarningDialog(props: {
  onGrant: () => void;
  onContinue: () => void;
  onCancel: () => void;
}) {
  const closingFirst = (act: () => void) => () => {
    props.onCancel();
    act();
  };
  return (
    <WarningConfirmDialog
      title="Continue without Accessibility?"
      body="Your time is then tracked by app only. Workmosaic needs this permission to read window titles and text."
      cancelLabel="Grant accessibility"
      confirmLabel="Continue anyway"
      onCancel={closingFirst(props.onGrant)}
      onConfirm={closingFirst(props.onContinue)}
      onClose={props.onCancel}
    />
  );
}

/** Asks for notices and, on macOS, for the permission without which little can be tracked. */
export function S6Permissions() {
  const { data, goNext } = useOnboardingV2();
  const accessibility = useGrant('accessibility', '[S6Permissions]');
  const [isWarning, setWarning] = useState(false);
  const isMissing = accessibility.granted === false;

  const finish = (skipped: boolean) => {
    captureStepCompleted('permissions', {
      notifications: data.notificationsEnabled,
      accessibility: accessibility.granted,
      skipped_accessibility: skipped,
    });
    goNext();
  };
  const next = () => {
    if (!isMissing) return finish(false);
    captureEvent('onboarding_permissions_ax_warning_shown');
    setWarning(true);
  };
  return (
    <OnboardingStepLayout
      layout="split"
      rightPanel={
        <SampleDay
          caption={
            isMissing ? 'Your day, as long as titles can’t be read' : 'Your day, by what you worked on'
          }
          nameOf={({ title, app }) => (isMissing ? app : title)}
        />
      }
      footer={<OnboardingStepFooter onNext={next} />}
    >
      <StepHeading
        title={
          <>
            Let Workmosaic <br />
            track your time
          </>
        }
      >
        You can change any of these later in Settings.
      </StepHeading>
      <div className="flex flex-col gap-3">
        <NoticesRow />
        {IS_MAC && <AccessibilityRow {...accessibility} />}
        {isMissing && (
          <p role="status" className="flex gap-2 text-12 text-warn">
            <WarningSign /> Without Accessibility, time is tracked by app only.
          </p>
        )}
      </div>
      {isWarning && (
        <AccessibilityWarningDialog
          onGrant={accessibility.request}
          onContinue={() => finish(true)}
          onCancel={() => setWarning(false)}
        />
      )}
    </OnboardingStepLayout>
  );
}
