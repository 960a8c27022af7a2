import type { AiClassificationLevel } from '@workmosaic/shared';
import { useState } from 'react';
import { CLASSIFICATION_LEVELS, MINUTES_PER_DAY } from '../blocking/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { FailedRead, TextField } from '../kit/index.ts';
import { logFailure, Section, Tag } from './parts.tsx';
import { useClassifierStatus } from './useClassifierStatus.ts';

export function ClassificationCard() {
  const { answer: status, failed, refresh, amend } = useClassifierStatus();
  const current =
    CLASSIFICATION_LEVELS.find(({ id }) => id === status?.ai_classification_level) ??
    CLASSIFICATION_LEVELS[0];

  const setLevel = async (level: AiClassificationLevel) => {
    amend((shown) => ({ ...shown, ai_classification_level: level }));
    const isSet = await desktopApi()
      ?.classifier.setLevel(level)
      .catch(logFailure('[BlockSettings] set AI level failed:'));
    if (!isSet) await refresh();
  };
  const setMinutes = (minutes: number) => {
    amend((shown) => ({ ...shown, ai_cache_duration_minutes: minutes }));
    desktopApi()
      ?.classifier.setAICacheDuration(minutes)
      .catch(logFailure('[BlockSettings] set cache duration failed:'));
  };

  return (
    <Section
      title="App classification"
      tag={<Tag>Experimental</Tag>}
      description="Choose how much your AI classifier sees. Each step adds capability."
    >
      <div role="radiogroup" aria-label="App classification level" className="grid grid-cols-3 gap-2">
        {CLASSIFICATION_LEVELS.map(({ id, label, level }) => (
          <label
            key={id}
            className="choice has-checked:chosen flex h-10 items-center gap-2 rounded-control px-3 font-medium"
          >
            <input
              type="radio"
              name="classification-level"
              aria-label={label}
              disabled={!status}
              checked={status !== undefined && id === current.id}
              onChange={() => void setLevel(id)}
              className="size-3.5 accent-accent-fill"
            />
            {label}
            <span className="tabular ml-auto text-12 text-soft">{level}</span>
          </label>
        ))}
      </div>
      {failed ? <FailedRead onRetry={refresh} /> : <p className="text-soft">{current.description}</p>}
      {status && current.id !== 'off' && (
        <RecheckInterval minutes={status.ai_cache_duration_minutes} onChange={setMinutes} />
      )}
    </Section>
  );
}

function RecheckInterval({ minutes, onChange }: { minutes: number; onChange: (minutes: number) => void }) {
  /** An unfinished number stays in the field, and changes nothing. */
  const [unfinished, setUnfinished] = useState<string | null>(null);
  const edit = (text: string) => {
    const typed = Number.parseInt(text, 10);
    setUnfinished(typed ? null : text);
    if (typed) onChange(Math.min(MINUTES_PER_DAY, Math.max(1, typed)));
  };
  return (
    <div className="flex items-center gap-2 border-line border-t pt-3">
      <div className="flex-1">
        <p className="font-medium">Re-check interval</p>
        <p className="mt-0.5 text-12 text-soft">
          How long before previously-classified apps are re-analyzed.
        </p>
      </div>
      <div className="w-22">
        <TextField
          label="Re-check interval"
          hideLabel
          type="number"
          min={1}
          max={MINUTES_PER_DAY}
          value={unfinished ?? minutes}
          onChange={(event) => edit(event.target.value)}
          onBlur={() => setUnfinished(null)}
          className="tabular"
        />
      </div>
      <span className="text-soft">minutes</span>
    </div>
  );
}
