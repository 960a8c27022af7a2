import { Lock } from 'lucide-react';
import { useState } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { TextArea, TextButton, useCopied } from '../kit/index.ts';
import { useRequest } from '../useRequest.ts';
import { useOnboardingV2 } from './onboardingContext.ts';
import { OnboardingStepFooter, OnboardingStepLayout } from './StepLayout.tsx';
import { StepHeading } from './stepParts.tsx';
import { captureStepCompleted } from './steps.ts';
import {
  logWorkContextFailure,
  offerWorkContext,
  replaceWorkContext,
  WORK_CONTEXT_PROMPT,
  WORK_CONTEXT_STEP_MAX,
} from './workContext.ts';

const COPIED_MS = 2500;

function CopyPromptButton() {
  const { copied, copy } = useCopied(COPIED_MS);
  const copyPrompt = () =>
    copy(WORK_CONTEXT_PROMPT).then(
      () => captureEvent('onboarding_context_prompt_copied'),
      () => undefined,
    );
  return <TextButton onClick={copyPrompt}>{copied ? 'Prompt copied' : 'Copy the prompt'}</TextButton>;
}

/** Asks what the person works on. Who is signed in already finds their stored text here. */
export function WorkContextStep() {
  const { heldWorkContext, holdWorkContext, goNext } = useOnboardingV2();
  const { answer: stored } = useRequest('context', () => desktopApi()?.taskContext.get());
  const [typed, setTyped] = useState(
    heldWorkContext ? { text: heldWorkContext, overStored: false } : undefined,
  );
  const [isSaving, setSaving] = useState(false);
  const { text, overStored } = typed ?? { text: stored?.context ?? '', overStored: Boolean(stored?.context) };

  const type = (next: string) => {
    setTyped({ text: next, overStored });
    if (!overStored) holdWorkContext(next);
  };
  const moveOn = (given: string, held: string) => {
    holdWorkContext(held);
    captureStepCompleted('work_context', { provided: given !== '', context_chars: given.length });
    goNext();
  };
  const save = async () => {
    const given = text.trim();
    setSaving(true);
    const isSettled = await (overStored ? replaceWorkContext : offerWorkContext)(given).catch(
      logWorkContextFailure,
    );
    moveOn(given, isSettled ? '' : given);
  };
  return (
    <OnboardingStepLayout
      footer={
        <OnboardingStepFooter
          nextDisabled={isSaving || !text.trim()}
          onNext={save}
          secondaryAction={{ label: 'Skip for now', onClick: () => moveOn('', '') }}
        />
      }
    >
      <StepHeading title="Give Workmosaic Context">
        An AI you already use can write this for you. <CopyPromptButton />, paste it into ChatGPT or Claude,
        then paste its answer here.
      </StepHeading>
      <TextArea
        label="What do you work on?"
        rows={5}
        maxLength={WORK_CONTEXT_STEP_MAX}
        placeholder={
          "I'm a software engineer at a consumer hardware company\nI own the mobile app and its release process"
        }
        value={text}
        onChange={(event) => type(event.target.value)}
        hint={
          <span className="mt-1 flex items-center gap-1.5">
            <Lock aria-hidden className="size-3" />
            Stored only on this device, and sent along only to label your time.
          </span>
        }
      />
    </OnboardingStepLayout>
  );
}
