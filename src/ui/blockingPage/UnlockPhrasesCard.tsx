import { messageOf } from '@workmosaic/shared';
import { useState } from 'react';
import type { GuardAction } from '../lockdown/index.ts';
import { usePersonalizationState } from '../state/index.ts';
import { AddSentence, ListNote, Section, SentenceItem } from './parts.tsx';

export function UnlockPhrasesCard({ guardAction }: { guardAction: GuardAction }) {
  const { unlockPhrases, addUnlockPhrase, removeUnlockPhrase } = usePersonalizationState();
  const [error, setError] = useState<string | null>(null);

  const attempt = async (change: Promise<void>, failure: string) => {
    setError(null);
    try {
      await change;
      return true;
    } catch (refusal) {
      setError(messageOf(refusal) || failure);
      return false;
    }
  };
  const remove = (phrase: string) =>
    guardAction(() => attempt(removeUnlockPhrase(phrase), 'Could not remove phrase.'), {
      title: 'Remove Unlock Phrase',
      description: 'Phrases protect destructive actions. Type the phrase to confirm.',
    });

  return (
    <Section
      title="Unlock phrases"
      description="Phrases you must type to override Lockdown mode or end an active block early."
    >
      {unlockPhrases.length === 0 ? (
        <ListNote>No unlock phrases set yet.</ListNote>
      ) : (
        <ul className="-mx-2">
          {unlockPhrases.map((phrase) => (
            <SentenceItem
              key={phrase}
              removeLabel={`Remove phrase: ${phrase}`}
              onRemove={() => remove(phrase)}
            >
              “{phrase}”
            </SentenceItem>
          ))}
        </ul>
      )}
      <AddSentence
        label="New unlock phrase"
        placeholder="Type a new phrase…"
        error={error}
        onType={() => setError(null)}
        onAdd={(phrase) => attempt(addUnlockPhrase(phrase), 'Could not add phrase.')}
      />
    </Section>
  );
}
