import { Pencil, X } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import type { ProfileEntry } from '../../bridge/channels/finishedDays.ts';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, FailedRead, IconButton, Row, RowCard, TextArea } from '../kit/index.ts';
import { PROFILE_KINDS, profileErrorText, useProfile } from '../settings/index.ts';

const ENTRY_MAX_CHARS = 180;

/** False when the editor has to stay open. */
async function saveEntry({ id, kind }: ProfileEntry, text: string): Promise<boolean> {
  const answer = await desktopApi()
    ?.profile.edit(id, text)
    .catch(() => undefined);
  if (answer?.success) captureEvent('profile_entry_edited', { kind });
  else if (answer?.error !== 'no_change') {
    toast.error(profileErrorText(answer?.error));
    return false;
  }
  return true;
}

async function removeEntry({ id, kind }: ProfileEntry): Promise<void> {
  const answer = await desktopApi()
    ?.profile.remove(id)
    .catch(() => undefined);
  if (answer?.success) captureEvent('profile_entry_removed', { kind });
  else toast.error(profileErrorText(answer?.error));
}

function EntryEditor({ entry, onClose }: { entry: ProfileEntry; onClose: () => void }) {
  const [text, setText] = useState(entry.text);
  const [isSaving, setSaving] = useState(false);
  const save = async () => {
    setSaving(true);
    if (await saveEntry(entry, text)) onClose();
    setSaving(false);
  };
  return (
    <div className="flex flex-1 flex-col gap-2 py-1">
      <TextArea
        label={entry.name}
        hideLabel
        autoFocus
        data-takes-escape
        rows={2}
        maxLength={ENTRY_MAX_CHARS}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => event.key === 'Escape' && onClose()}
        className="min-h-0!"
      />
      <div className="flex justify-end gap-2">
        <Button size="small" onClick={onClose}>
          Cancel
        </Button>
        <Button size="small" look="primary" busy={isSaving} disabled={!text.trim()} onClick={save}>
          Save
        </Button>
      </div>
    </div>
  );
}

function Entry(props: { entry: ProfileEntry; isEdited: boolean; onEdit: (id: string | undefined) => void }) {
  const { entry, isEdited, onEdit } = props;
  const wasClosed = useRef(false);
  const close = () => {
    wasClosed.current = true;
    onEdit(undefined);
  };
  /** The editor took the button's place, and gives the focus back to it. */
  const refocus = (button: HTMLButtonElement | null) => {
    if (!button || !wasClosed.current) return;
    wasClosed.current = false;
    button.focus();
  };
  return (
    <li className="flex items-start gap-1">
      {isEdited ? (
        <EntryEditor entry={entry} onClose={close} />
      ) : (
        <>
          <p className="wrap-anywhere min-w-0 flex-1 py-1 pr-2">{entry.text}</p>
          <IconButton
            ref={refocus}
            size="small"
            label={`Edit ${entry.name}`}
            icon={<Pencil />}
            onClick={() => onEdit(entry.id)}
          />
          <IconButton
            size="small"
            label={`Remove ${entry.name}`}
            icon={<X />}
            onClick={() => removeEntry(entry)}
          />
        </>
      )}
    </li>
  );
}

export function LearnedProfileCard() {
  const { entries, failed, refresh } = useProfile();
  const [editedId, setEditedId] = useState<string>();
  if (entries.length === 0 && !failed) return null;
  const groups = PROFILE_KINDS.map(({ kind, label }) => ({
    label,
    own: entries.filter((entry) => entry.kind === kind),
  })).filter(({ own }) => own.length > 0);
  return (
    <RowCard>
      <Row
        label="Learned from your work"
        description="Things you confirmed on Home. They go with your work context so your tasks are named in your terms. Stored only on this device."
      >
        {failed && <FailedRead onRetry={refresh} />}
        {groups.map(({ label, own }) => (
          <div key={label}>
            <h3 className="font-medium text-12 text-faint">{label}</h3>
            <ul>
              {own.map((entry) => (
                <Entry key={entry.id} entry={entry} isEdited={entry.id === editedId} onEdit={setEditedId} />
              ))}
            </ul>
          </div>
        ))}
      </Row>
    </RowCard>
  );
}
