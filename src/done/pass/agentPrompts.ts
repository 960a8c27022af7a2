import { groupBy } from '@workmosaic/shared';
import { hasExtractedAppText, promptsIn } from '../../taskInference/index.ts';
import type { DoneSpan, LineItem } from './items.ts';

type Prompt = LineItem & { span: DoneSpan };

/** The person's prompts to coding agents. */
export function agentPrompts(spans: readonly DoneSpan[]): Prompt[] {
  const conversations = groupBy(
    spans.filter((span) => span.agent_session_key && hasExtractedAppText(span)),
    (span) => span.agent_session_key,
  );
  return [...conversations.values()].flatMap(promptsOf);
}

/** A visit also tells older prompts of its conversation, perhaps cut short: each counts for the first that tells it. */
function promptsOf(conversation: readonly DoneSpan[]): Prompt[] {
  const prompts: Prompt[] = [];
  for (const span of conversation.toSorted((a, b) => a.first_opened_at - b.first_opened_at)) {
    for (const text of promptsIn(span.surface_text!)) {
      if (prompts.some((known) => known.text.startsWith(text))) continue;
      const [t, surface] = [span.first_opened_at, span.surface_identity];
      prompts.push({ type: 'line', t, span, surface, you: true, text, isPrompt: true });
    }
  }
  return prompts;
}
