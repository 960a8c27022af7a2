import { Switch } from '../kit/index.ts';
import type { GuardAction } from '../lockdown/index.ts';
import { useSaveSetting } from '../settings/index.ts';
import { useSettingsState } from '../state/index.ts';
import { ClassificationCard } from './ClassificationCard.tsx';
import { Section } from './parts.tsx';
import { ScheduleCard } from './ScheduleCard.tsx';
import { StrictnessCard } from './StrictnessCard.tsx';
import { UnlockPhrasesCard } from './UnlockPhrasesCard.tsx';

export function BlockSettings(props: { guardAction: GuardAction; isLockdownActive: boolean }) {
  const { settings } = useSettingsState();
  const save = useSaveSetting();
  return (
    <>
      <ScheduleCard {...props} />
      <StrictnessCard {...props} />
      <ClassificationCard />
      <Section
        title="Enforce blocks before you first open Workmosaic"
        description="Applies to the background launch at login. Once you open Workmosaic, blocking is always on."
        control={
          <Switch
            label="Toggle enforcing blocks before Workmosaic is first opened"
            checked={settings.enforce_blocking_when_closed === true}
            onChange={(on) => save({ enforce_blocking_when_closed: on })}
          />
        }
      />
      <UnlockPhrasesCard guardAction={props.guardAction} />
    </>
  );
}
