import { type FormEvent, type ReactNode, useState } from 'react';
import { toast } from 'sonner';
import type { AiKeyTestResult, TeamAiKey } from '../../bridge/channels/teams.ts';
import { Button, Row, RowCard, TextField } from '../kit/index.ts';
import {
  AI_KEY_NOTICE,
  AI_KEY_PATTERN,
  aiKeyErrorMessage,
  aiKeyTestFailures,
  captureTeamsAction,
  ErrorLine,
  OptionsMenu,
  useConfirmation,
  useTeamAction,
} from '../teams/index.ts';
import { timeAgo } from '../time/index.ts';
import type { RefreshProps } from './refresh.ts';

function statusOf(ai: TeamAiKey | null): ReactNode {
  if (!ai) return "AI runs on Workmosaic's account";
  if (!ai.failing)
    return `AI runs on your OpenAI key ending in ${ai.key_hint} · worked ${timeAgo(ai.last_ok_at)}`;
  return (
    <span className="text-bad">
      Your OpenAI key is failing: {aiKeyErrorMessage(ai.last_error_code)} Requests run on Workmosaic's account
      until it works.
    </span>
  );
}

function AiKeyTestResults({ results }: { results: readonly AiKeyTestResult[] }) {
  return aiKeyTestFailures(results).map((line) => <ErrorLine key={line}>{line}</ErrorLine>);
}

/**
 * Whose account pays for the AI of the owner's teams: one key serves them all. A typed key is held only until it is saved
 * or given up.
 */
export function AiKeyCard({ ai, onRefresh }: RefreshProps & { ai: TeamAiKey | null }) {
  const [mode, setMode] = useState<'idle' | 'form' | 'failed'>('idle');
  const [key, setKey] = useState('');
  const [results, setResults] = useState<readonly AiKeyTestResult[]>([]);
  const [saving, testing] = [useTeamAction(), useTeamAction({ toasts: true })];
  const { ask, dialog } = useConfirmation();

  const begin = (next: typeof mode) => {
    setMode(next);
    setKey('');
    setResults([]);
    saving.setError(null);
  };
  const save = (event?: FormEvent) => {
    event?.preventDefault();
    setMode('form');
    setResults([]);
    void saving.run({
      call: (teams) => teams.setAiKey(key.trim()),
      onRefused: () => captureTeamsAction('ai_key_saved', false),
      async onDone(answer) {
        captureTeamsAction('ai_key_saved', answer.saved);
        setResults(answer.results ?? []);
        if (!answer.saved) return setMode('failed');
        toast.success('Your team now uses your OpenAI key.');
        await onRefresh();
        begin('idle');
      },
    });
  };
  const test = () => {
    setResults([]);
    void testing.run({
      name: 'ai_key_tested',
      call: (teams) => teams.testAiKey(),
      onRefused: onRefresh,
      onDone({ results: tested = [] }) {
        if (tested.every(({ ok }) => ok)) toast.success('Your key works.');
        setResults(tested);
        return onRefresh();
      },
    });
  };
  const remove = () =>
    ask({
      title: 'Remove your AI key?',
      text: "Your team's AI moves back to Workmosaic's account within a minute, and the key is deleted. Members are told.",
      confirmLabel: 'Remove',
      destructive: true,
      name: 'ai_key_removed',
      call: (teams) => teams.removeAiKey(),
      onDone: () => onRefresh().then(() => begin('idle')),
    });

  const cancel = (
    <Button look="quiet" onClick={() => begin('idle')}>
      Cancel
    </Button>
  );
  const controls = {
    idle: ai ? (
      <OptionsMenu
        label="AI key options"
        items={[
          { label: testing.busy ? 'Testing...' : 'Test key', disabled: testing.busy, onSelect: test },
          { label: 'Replace key', onSelect: () => begin('form') },
          { label: 'Remove key', danger: true, onSelect: remove },
        ]}
      />
    ) : (
      <Button onClick={() => begin('form')}>Use your own key</Button>
    ),
    form: null,
    failed: (
      <>
        {cancel}
        <Button onClick={() => save()}>Try again</Button>
      </>
    ),
  };
  const status = mode === 'failed' ? 'Key not saved.' : statusOf(ai);

  return (
    <RowCard>
      <Row
        label={<span role="status">{saving.busy || testing.busy ? 'Testing your key...' : status}</span>}
        description={results.some(({ ok }) => !ok) && <AiKeyTestResults results={results} />}
        control={controls[mode]}
      >
        {mode === 'form' && !saving.busy && (
          <>
            <form onSubmit={save} className="grid grid-cols-[1fr_auto_auto] items-center gap-2">
              <TextField
                label="OpenAI API key"
                hideLabel
                type="password"
                placeholder="OpenAI API key"
                autoFocus
                autoComplete="off"
                spellCheck={false}
                maxLength={512}
                value={key}
                onChange={(event) => setKey(event.target.value)}
              />
              <Button type="submit" look="primary" disabled={!AI_KEY_PATTERN.test(key.trim())}>
                Save
              </Button>
              {cancel}
            </form>
            <p className="text-12 text-soft">{AI_KEY_NOTICE}</p>
            <ErrorLine>{saving.error}</ErrorLine>
          </>
        )}
      </Row>
      {dialog}
    </RowCard>
  );
}
