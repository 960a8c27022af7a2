import type { Settings } from '@workmosaic/shared';
import { Ban } from 'lucide-react';
import { RadioGroup } from 'radix-ui';
import { Panel, Row, RowCard, Segments, Select, Switch } from '../kit/index.ts';
import {
  BLOCKER_STYLE_PREVIEWS,
  dailyEmailTime,
  dailyEmailTimeOptions,
  SettingsRead,
  showSaveFailure,
  THEME_OPTIONS,
  useSaveSetting,
} from '../settings/index.ts';
import { useAuthState, usePersonalizationState, useSettingsState } from '../state/index.ts';
import { LearnedProfileCard } from './LearnedProfileCard.tsx';
import { PickCard } from './PickCard.tsx';
import { WorkContextCard } from './WorkContextCard.tsx';

/** Shows the stored settings again after a choice that could not be saved. */
function useTakeBack() {
  const { loadSettings } = useSettingsState();
  return (error: unknown) => {
    console.error('[PersonalizationTab] Failed to save:', error);
    showSaveFailure();
    return loadSettings();
  };
}

function BlockerStyleRow() {
  const { blockerImageMode, setBlockerImageMode } = usePersonalizationState();
  const takeBack = useTakeBack();
  return (
    <Row label="Blocker style" description="Shown whenever a distracting app or site is blocked.">
      <RadioGroup.Root
        aria-label="Blocker style"
        value={blockerImageMode}
        onValueChange={(mode) => setBlockerImageMode(mode as Settings['blocker_image_mode']).catch(takeBack)}
        className="mb-1 grid grid-cols-2 gap-3"
      >
        <PickCard
          value="basic"
          label="Basic"
          description="A clean red icon"
          preview={
            <Ban role="img" aria-label="Blocked" color="#ef4444" strokeWidth={1.75} className="size-10" />
          }
        />
        <PickCard
          value="memes"
          label="Meme"
          description="A different picture each time."
          preview={
            <span className="grid w-full grid-cols-4 gap-px">
              {BLOCKER_STYLE_PREVIEWS.map((src) => (
                <img key={src} src={src} alt="" draggable={false} className="h-20 w-full object-cover" />
              ))}
            </span>
          }
        />
      </RadioGroup.Root>
    </Row>
  );
}

function DailyEmailRow() {
  const { settings } = useSettingsState();
  const email = useAuthState().user?.email;
  const save = useSaveSetting();
  const isEnabled = Boolean(settings.daily_email_enabled);
  const time = dailyEmailTime(settings.daily_email_time);
  return (
    <Row
      label="Daily recap email"
      description={`A morning email with what you got done the day before${email ? `, sent to ${email}.` : '. Sign in to start receiving it.'}`}
      control={
        <>
          <Select
            label="Daily email send time"
            value={time}
            options={dailyEmailTimeOptions(time)}
            disabled={!isEnabled}
            onChange={(daily_email_time) => save({ daily_email_time })}
          />
          <Switch
            label="Toggle daily focus email"
            checked={isEnabled}
            onChange={(daily_email_enabled) => save({ daily_email_enabled })}
          />
        </>
      }
    />
  );
}

const THEME_SEGMENTS = THEME_OPTIONS.map(({ value, label, icon: Icon }) => ({
  value,
  label: (
    <span className="flex items-center gap-1.5">
      <Icon aria-hidden className="size-3.5" />
      {label}
    </span>
  ),
}));

function AppearanceRow() {
  const { theme, setTheme } = usePersonalizationState();
  const takeBack = useTakeBack();
  return (
    <Row
      label="Appearance"
      description="How Workmosaic looks"
      control={
        <Segments
          label="Appearance"
          value={theme}
          options={THEME_SEGMENTS}
          onChange={(next) => setTheme(next).catch(takeBack)}
        />
      }
    />
  );
}

export function PersonalizationTab() {
  // What one person typed or learned is never shown to the next, nor saved for them.
  const userId = useAuthState().user?.id;
  return (
    <Panel
      key={userId}
      title="Personalization"
      description="Blocker style, work context, your daily email, and app theme."
    >
      <RowCard>
        <SettingsRead label="Blocker style">
          <BlockerStyleRow />
        </SettingsRead>
      </RowCard>
      <WorkContextCard />
      <LearnedProfileCard />
      <RowCard>
        <SettingsRead label="Daily recap email and appearance">
          <DailyEmailRow />
          <AppearanceRow />
        </SettingsRead>
      </RowCard>
    </Panel>
  );
}
