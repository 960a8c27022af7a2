import { cutText } from '@workmosaic/shared';
import { type FormEvent, useState } from 'react';
import { Button, Row, RowCard, TextField } from '../kit/index.ts';
import { SettingsRead } from '../settings/index.ts';
import { useSettingsState } from '../state/index.ts';
import { captureTeamsAction, ORGANIZATION_NAME_MAX } from '../teams/index.ts';

function OrganizationNameForm() {
  const { settings, updateSettings } = useSettingsState();
  const saved = settings.organization_name ?? '';
  const [typed, setTyped] = useState<string>();
  const [status, setStatus] = useState<'idle' | 'saving' | 'failed'>('idle');
  const text = typed ?? saved;
  const [isDirty, isSaving] = [text.trim() !== saved, status === 'saving'];

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (!isDirty || isSaving) return;
    setStatus('saving');
    const isStored = await updateSettings({ organization_name: cutText(text.trim(), ORGANIZATION_NAME_MAX) });
    captureTeamsAction('organization_name_saved', isStored);
    // From now on the field shows what is stored, also when another computer changes it.
    if (isStored) setTyped(undefined);
    setStatus(isStored ? 'idle' : 'failed');
  };

  const failure = (
    <span role="alert" className="text-bad">
      Couldn't save. Try again.
    </span>
  );
  return (
    <Row
      label="Organization name"
      description={status === 'failed' ? failure : 'Shown in the footer of client reports.'}
      control={
        <form onSubmit={save} className="flex items-center gap-2">
          <TextField
            label="Organization name"
            hideLabel
            placeholder="Acme Studio"
            maxLength={ORGANIZATION_NAME_MAX}
            value={text}
            readOnly={isSaving}
            onChange={(event) => setTyped(event.target.value)}
          />
          {(isDirty || isSaving) && (
            <Button type="submit" busy={isSaving}>
              {isSaving ? 'Saving...' : 'Save'}
            </Button>
          )}
        </form>
      }
    />
  );
}

export function OrganizationNameRow() {
  return (
    <RowCard>
      <SettingsRead label="Organization name">
        <OrganizationNameForm />
      </SettingsRead>
    </RowCard>
  );
}
