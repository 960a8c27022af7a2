import { desktopApi } from '../desktopApi.ts';
import { Button, Panel, Row, RowCard, StatusPill, Switch } from '../kit/index.ts';
import { useGrant } from '../permissions/index.ts';
import { IS_MAC, IS_WINDOWS, LOGIN_ITEMS_LABEL } from '../product/index.ts';
import {
  ConnectAiMenu,
  INFERENCE_SOURCE_TOGGLES,
  SettingsRead,
  type SettingsToggle,
  SYSTEM_PERMISSION_TOGGLES,
  useSaveSystemSetting,
} from '../settings/index.ts';
import { useSettingsState } from '../state/index.ts';
import { useRequest } from '../useRequest.ts';
import { TrackingExclusionsSection } from './TrackingExclusionsSection.tsx';
import { WindowSnapshotsRow } from './WindowSnapshotsRow.tsx';

const CHECKING = <StatusPill tone="calm">Checking…</StatusPill>;

function ToggleRows({ toggles }: { toggles: readonly SettingsToggle[] }) {
  const { settings } = useSettingsState();
  const save = useSaveSystemSetting();
  return toggles
    .filter(({ nativeTextRead }) => !nativeTextRead || IS_MAC || IS_WINDOWS)
    .map(({ key, label, desc }) => (
      <Row
        key={key}
        label={label}
        description={desc}
        control={
          <Switch
            label={`Toggle ${label}`}
            checked={settings[key] === true}
            onChange={(on) => save({ [key]: on })}
          />
        }
      />
    ));
}

function AccessibilityStatus() {
  const { granted, request } = useGrant('accessibility', '[SystemTab]');
  if (granted === null) return CHECKING;
  if (granted) return <StatusPill tone="good">Granted</StatusPill>;
  return (
    <>
      <StatusPill tone="warn">Not granted</StatusPill>
      <Button aria-label="Grant Accessibility" onClick={request}>
        Grant
      </Button>
    </>
  );
}

function AgentStatus() {
  const agent = desktopApi()?.agent;
  const { answer, loading } = useRequest('agent', () => agent?.getStatus(), { onFocus: true });
  if (loading) return CHECKING;
  if (answer === 'enabled') return <StatusPill tone="good">Active</StatusPill>;
  if (answer !== 'requires-approval') return <StatusPill tone="calm">Not available</StatusPill>;
  return (
    <>
      <StatusPill tone="warn">Needs approval</StatusPill>
      <Button onClick={() => agent?.openLoginItems().catch(() => undefined)}>Open {LOGIN_ITEMS_LABEL}</Button>
    </>
  );
}

export function SystemTab({ switchFor }: { switchFor?: string }) {
  return (
    <Panel title="System" description="OS-level permissions and how Workmosaic behaves on your machine.">
      <RowCard heading="Computer permissions">
        {IS_MAC && (
          <Row
            label="Accessibility"
            description="Required to infer tasks from your app activity"
            control={<AccessibilityStatus />}
          />
        )}
        <SettingsRead label="Notifications">
          <ToggleRows toggles={SYSTEM_PERMISSION_TOGGLES} />
        </SettingsRead>
        <Row
          label="Background recording"
          description="To stop completely, use the tray icon."
          control={<AgentStatus />}
        />
      </RowCard>
      <RowCard heading="AI">
        <Row
          label="Connect your AI"
          description="Let Claude answer questions about your time."
          control={<ConnectAiMenu>Connect</ConnectAiMenu>}
        />
      </RowCard>
      <RowCard heading="Task inference permissions">
        <SettingsRead label="Sources and exclusions">
          <ToggleRows toggles={INFERENCE_SOURCE_TOGGLES} />
          {IS_MAC && <WindowSnapshotsRow takesFocus={switchFor === 'read_screen_text'} />}
          <TrackingExclusionsSection />
        </SettingsRead>
      </RowCard>
    </Panel>
  );
}
