import { toast } from 'sonner';
import { captureEventAtOnce } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, FailedRead, Panel, Row, RowCard, StatusPill } from '../kit/index.ts';
import type { GuardAction } from '../lockdown/index.ts';
import { useBlockerState, useSchedulesState, useSettingsState } from '../state/index.ts';

const QUIT_WORDING = {
  title: 'Quit Workmosaic',
  description: 'Quitting will reset your current streak to zero. Type the phrase below to confirm.',
  confirmLabel: 'Quit',
};

async function quit(): Promise<void> {
  captureEventAtOnce('quit_completely_clicked', { source: 'settings' });
  try {
    await desktopApi()?.quitAndVoidStreak();
  } catch (error) {
    console.error('[SettingsModal/General] Failed to quit:', error);
    toast.error("Couldn't quit. Try again, or use the tray icon.");
  }
}

export function GeneralTab({ version, guardAction }: { version: string; guardAction: GuardAction }) {
  const { isEnabled } = useBlockerState();
  const { isActive: isInSchedule } = useSchedulesState();
  const isActive = isEnabled && isInSchedule;
  const { isUnread, loadSettings } = useSettingsState();
  return (
    <Panel title="General" description="App version, current status, and the option to quit Workmosaic.">
      <RowCard>
        <Row
          label={`Workmosaic ${version}`.trimEnd()}
          {...(isUnread
            ? { description: 'Whether blocking is active', control: <FailedRead onRetry={loadSettings} /> }
            : {
                description: isActive
                  ? 'Currently active and blocking distractions.'
                  : 'Currently paused - blocking is off or outside your schedule.',
                control: (
                  <StatusPill tone={isActive ? 'good' : 'calm'}>
                    {isActive ? 'Active' : 'Inactive'}
                  </StatusPill>
                ),
              })}
        />
      </RowCard>
      <RowCard>
        <Row
          label="Quit Workmosaic"
          description="Closes the app and resets your current streak to zero."
          control={
            <Button look="danger" onClick={() => guardAction(quit, QUIT_WORDING)}>
              Quit
            </Button>
          }
        />
      </RowCard>
    </Panel>
  );
}
