import { useRef, useState } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, Dialog, TextArea, TextButton, useCopied } from '../kit/index.ts';
import { useWorkContextAutosave, WORK_CONTEXT_PROMPT } from '../settings/index.ts';
import { useRequest } from '../useRequest.ts';
import { WORK_CONTEXT_MODAL_MAX } from './session.ts';

const COPIED_MS = 2500;
const PLACEHOLDER =
  "I'm a software engineer at a consumer hardware company\nI also study mechanical engineering";

export function WorkContextModal({ onClose, onSaved }: { onClose(): void; onSaved(): void }) {
  const { answer, failed, refresh } = useRequest('context', () => desktopApi()?.taskContext.get());
  const stored = answer?.context ?? '';
  const [typed, setTyped] = useState<string>();
  const text = typed ?? stored;
  const isResolved = useRef(false);
  const { copied, copy } = useCopied(COPIED_MS);

  const status = useWorkContextAutosave(text, answer !== undefined, (saved) => {
    if (stored === '' && saved !== '' && !isResolved.current) {
      isResolved.current = true;
      captureEvent('setup_nudge_resolved', { item: 'work_context' });
    }
    onSaved();
  });

  return (
    <Dialog
      open
      title="Add your work context"
      onClose={onClose}
      description={
        <>
          An AI you already use can write this for you.{' '}
          <TextButton
            onClick={() =>
              copy(WORK_CONTEXT_PROMPT).catch((error) => console.error('[WorkContextModal]', error))
            }
          >
            {copied ? 'Prompt copied' : 'Copy the prompt'}
          </TextButton>
          , paste it into ChatGPT or Claude, then paste its answer here.
        </>
      }
      footer={
        <>
          {status === 'error' && (
            <p role="alert" className="mr-auto self-center text-bad">
              Couldn't save. Keep a copy of your text.
            </p>
          )}
          <Button look="primary" onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <TextArea
        label="What do you work on?"
        hint="Stored only on this device, and sent along only to label your time. Edit anytime in Settings → Personalization."
        rows={5}
        maxLength={WORK_CONTEXT_MODAL_MAX}
        placeholder={PLACEHOLDER}
        readOnly={answer === undefined}
        onFocus={() => failed && refresh()}
        value={text}
        onChange={(event) => setTyped(event.target.value)}
      />
    </Dialog>
  );
}
