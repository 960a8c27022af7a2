import type { Schedule } from '@workmosaic/shared';
import { useState } from 'react';
import { WEEKDAY_CHIPS } from '../blocking/index.ts';
import { Switch } from '../kit/index.ts';
import type { GuardAction } from '../lockdown/index.ts';
import { useSchedulesState } from '../state/index.ts';
import { logFailure, Section } from './parts.tsx';
import { TimeRange } from './TimeRange.tsx';

/** For an account without a schedule: blocking is allowed at any time. */
const ALWAYS: Schedule = { startTime: 0, endTime: 0, days: WEEKDAY_CHIPS.map(({ key }) => key) };

export function ScheduleCard({
  guardAction,
  isLockdownActive,
}: {
  guardAction: GuardAction;
  isLockdownActive: boolean;
}) {
  const { schedule, scheduleEnabled, isLoading, setSchedule, toggleScheduleEnabled } = useSchedulesState();
  const [isUnlocked, setUnlocked] = useState(false);
  /** Shown while it is saved, so that nothing jumps back and the next change builds on it. */
  const [saving, setSaving] = useState<Schedule | null>(null);
  const shown = saving ?? schedule ?? ALWAYS;

  /** One phrase lasts for all changes of this visit. */
  const guarded = (action: () => unknown) => {
    if (isUnlocked || !isLockdownActive) return void action();
    const unlock = () => {
      setUnlocked(true);
      action();
    };
    guardAction(unlock, {
      title: 'Edit Schedule',
      description: 'Type the phrase to unlock schedule editing.',
    });
  };
  const change = (changes: Partial<Schedule>) => {
    const next = { ...shown, ...changes };
    if (next.days.length === 0) return;
    guarded(async () => {
      setSaving(next);
      await setSchedule(next).catch(logFailure('Failed to save schedule:'));
      setSaving((latest) => (latest === next ? null : latest));
    });
  };
  const toggle = () => guarded(() => toggleScheduleEnabled().catch(logFailure('Failed to toggle schedule:')));

  return (
    <ScheduleEditor
      schedule={shown}
      enabled={scheduleEnabled}
      isLoading={isLoading}
      onToggle={toggle}
      onChange={change}
    />
  );
}

interface ScheduleEditorProps {
  schedule: Schedule;
  enabled: boolean;
  isLoading: boolean;
  onToggle: () => void;
  onChange: (changes: Partial<Schedule>) => void;
}

function ScheduleEditor({ schedule, enabled, isLoading, onToggle, onChange }: ScheduleEditorProps) {
  const toggleDay = (day: string) =>
    onChange({
      days: schedule.days.includes(day)
        ? schedule.days.filter((kept) => kept !== day)
        : [...schedule.days, day],
    });

  return (
    <Section
      title="Schedule"
      description="The hours when Workmosaic is allowed to block. Outside these hours, nothing is blocked."
      control={<Switch label="Toggle schedule" checked={enabled} disabled={isLoading} onChange={onToggle} />}
    >
      {enabled && !isLoading && (
        <>
          <TimeRange times={schedule} onChange={onChange} />
          <div className="flex items-center justify-between border-line border-t pt-3">
            <span className="font-medium">Days of the week</span>
            <fieldset aria-label="Days of the week" className="flex gap-1.5">
              {WEEKDAY_CHIPS.map(({ key, letter }) => (
                <button
                  key={key}
                  type="button"
                  aria-label={key}
                  aria-pressed={schedule.days.includes(key)}
                  onClick={() => toggleDay(key)}
                  className="choice aria-pressed:chosen size-8 rounded-full font-medium text-12"
                >
                  {letter}
                </button>
              ))}
            </fieldset>
          </div>
        </>
      )}
    </Section>
  );
}
