import { useState } from 'react';
import { FailedRead, Row, RowCard, TextArea } from '../kit/index.ts';
import { readWorkContext, useWorkContextAutosave, WORK_CONTEXT_MAX_CHARS } from '../settings/index.ts';
import { useAuthState } from '../state/index.ts';
import { useRequest } from '../useRequest.ts';

export function WorkContextCard() {
  const userId = useAuthState().user?.id;
  const stored = useRequest('context', () => readWorkContext(userId));
  const [typed, setTyped] = useState<string>();
  // Until the stored text is known nothing can be typed: the first key would replace it.
  const isReady = stored.answer !== undefined;
  const text = typed ?? stored.answer ?? '';
  const status = useWorkContextAutosave(text, isReady);
  return (
    <RowCard>
      <Row
        label="Work context"
        description="A few lines about what you work on, sent along so that the AI labels your time correctly. Stored only on this device."
      >
        <TextArea
          label="Work context"
          hideLabel
          rows={4}
          maxLength={WORK_CONTEXT_MAX_CHARS}
          placeholder={
            "I'm a software engineer at a consumer hardware company\nI also study mechanical engineering"
          }
          value={text}
          readOnly={!isReady}
          error={status === 'error' ? "Couldn't save. Keep a copy of your text." : null}
          onFocus={() => stored.failed && stored.refresh()}
          onChange={(event) => isReady && setTyped(event.target.value)}
          className="mb-1"
        />
        {stored.failed && <FailedRead onRetry={stored.refresh} />}
      </Row>
    </RowCard>
  );
}
