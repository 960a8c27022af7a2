import { useState } from 'react';
import { Button, Dialog, Row, StatusPill, Switch } from '../kit/index.ts';
import { useGrant } from '../permissions/index.ts';
import { useSaveSystemSetting } from '../settings/index.ts';
import { useSettingsState } from '../state/index.ts';

function SnapshotPermissionDialog({
  onOpenSettings,
  onClose,
}: {
  onOpenSettings: () => void;
  onClose: () => void;
}) {
  return (
    <Dialog
      open
      title="Turn on window snapshots"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button look="primary" onClick={onOpenSettings}>
            Open System Settings
          </Button>
        </>
      }
    >
      <p className="text-soft">
        macOS calls this permission Screen Recording, but Workmosaic never records video. It takes a single
        snapshot of the front window at most every few minutes, reads the text on it, and immediately discards
        the image. The text helps to name your tasks.
      </p>
      <p className="mt-3 text-soft">
        After you allow it in System Settings, macOS will offer to quit and reopen Workmosaic. Accept that to
        finish. macOS also re-confirms this permission every month or so. That's normal.
      </p>
    </Dialog>
  );
}

export function WindowSnapshotsRow({ takesFocus }: { takesFocus: boolean }) {
  const isOn = useSettingsState().settings.read_screen_text === true;
  const save = useSaveSystemSetting();
  const { granted, request } = useGrant('screenRecording', '[SystemTab]');
  const [isAsking, setAsking] = useState(false);
  const isMissing = granted === false;

  const openSettings = async () => {
    setAsking(false);
    if (!isOn) await save({ read_screen_text: true });
    await request();
  };
  return (
    <Row
      label="Include window snapshots"
      description="Enable for best task inference accuracy"
      control={
        <>
          {isOn && isMissing && (
            <>
              <StatusPill tone="warn">Needs permission</StatusPill>
              <Button aria-label="Grant Screen Recording" onClick={() => setAsking(true)}>
                Grant
              </Button>
            </>
          )}
          <Switch
            label="Toggle Include window snapshots"
            checked={isOn}
            takesFocus={takesFocus}
            onChange={(on) => (on && isMissing ? setAsking(true) : save({ read_screen_text: on }))}
          />
        </>
      }
    >
      {isAsking && (
        <SnapshotPermissionDialog onOpenSettings={openSettings} onClose={() => setAsking(false)} />
      )}
    </Row>
  );
}
