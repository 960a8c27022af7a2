import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { DesktopApi } from '../../bridge/desktopApi.ts';
import { desktopApi } from '../desktopApi.ts';
import { teamErrorMessage } from './messages.ts';
import { captureTeamsAction } from './sections.ts';

type Reply = { success: true } | { success: false; error: string };
type Success<Answer> = Extract<Answer, { success: true }>;

export interface TeamAction<Answer extends Reply = Reply> {
  /** For analytics, in snake_case. */
  name?: string;
  call: (teams: DesktopApi['teams']) => Promise<Answer>;
  /** Awaited: a control stays busy until what it changed is on the screen. */
  onDone?: (answer: Success<Answer>) => unknown;
  onRefused?: (code: string) => unknown;
  /** The sentence for a refusal, or, without a code, for a call that brought no answer. */
  explain?: (code?: string) => string;
}

const explainTeamError = (code?: string) => (code ? teamErrorMessage(code) : 'Something went wrong.');

/**
 * Runs one request about a team at a time. `running` names it, and `error` is the sentence of the last failure,
 * unless failures go to toasts. They do as well once the person has closed what the request was made from, which
 * `isGone` tells.
 */
export function useTeamAction({ toasts = false } = {}) {
  const [running, setRunning] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  // A second press can come before the first one is drawn.
  const isRunning = useRef(false);
  const gone = useRef(false);
  useEffect(() => {
    gone.current = false;
    return () => {
      gone.current = true;
    };
  }, []);

  async function run<Answer extends Reply>(action: TeamAction<Answer>, key = action.name ?? 'request') {
    const teams = desktopApi()?.teams;
    if (isRunning.current || !teams) return;
    const { name, call, onDone, onRefused, explain = explainTeamError } = action;
    const fail = (code?: string) =>
      toasts || gone.current ? toast.error(explain(code)) : setError(explain(code));
    isRunning.current = true;
    setRunning(key);
    setError(null);
    try {
      const answer: Reply = await call(teams);
      if (name) captureTeamsAction(name, answer.success);
      if (answer.success) return void (await onDone?.(answer as Success<Answer>));
      fail(answer.error || 'unknown');
      await onRefused?.(answer.error);
    } catch (failure) {
      console.error('[teams] A request failed:', failure);
      fail();
    } finally {
      isRunning.current = false;
      setRunning(null);
    }
  }

  return { run, running, busy: running !== null, error, setError, isGone: () => gone.current };
}
