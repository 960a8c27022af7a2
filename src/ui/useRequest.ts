import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { desktopApi } from './desktopApi.ts';
import { onNewLook } from './onNewLook.ts';

export interface Request<Answer> {
  /** Absent until the subject was read, and after a read that failed. */
  answer: Answer | undefined;
  /** To be shown as a failure: it doesn't mean that there is nothing. */
  failed: boolean;
  loading: boolean;
  /** Reads again; what is shown stays until the answer is there. Never fails. */
  refresh(): Promise<void>;
  /** Changes the answer that is shown, for a push that says how. */
  amend(change: (answer: Answer) => Answer): void;
}

interface RequestOptions {
  /** Another value reads the same subject again. */
  refreshKey?: unknown;
  /** Reads again whenever the window gets the focus, and every few minutes while it is seen. */
  onFocus?: boolean;
  /** Subscribes `refresh` to a push, and answers how to unsubscribe. */
  onPush?: (refresh: () => void) => (() => void) | undefined;
  /**
   * Whoever comes back to a page or a subject sees the last answer about it at once, and it is read again. No other
   * request may remember under the same subject.
   */
  remembers?: boolean;
}

interface Outcome<Answer> {
  subject: unknown;
  answer?: Answer;
  failed: boolean;
}

/** Some answers are large, such as a week's rows. */
const MOST_REMEMBERED = 50;

/** The remembered answers of each background process, by their subject; the latest come last. */
const lastOutcomes = new WeakMap<object, Map<unknown, Outcome<unknown>>>();

function rememberedOutcomes(): Map<unknown, Outcome<unknown>> {
  const process = desktopApi() ?? {};
  const outcomes = lastOutcomes.get(process) ?? new Map();
  lastOutcomes.set(process, outcomes);
  return outcomes;
}

/**
 * Reads something from the background process. `subject` says what it is about (a day, an account): the answer
 * about one subject is never shown for the next, and null asks nothing. Of overlapping reads the last one counts.
 */
export function useRequest<Answer>(
  subject: unknown,
  read: () => Promise<Answer> | undefined,
  { refreshKey, onFocus = false, onPush, remembers = false }: RequestOptions = {},
): Request<Answer> {
  const [outcome, setOutcome] = useState<Outcome<Answer>>();
  if (remembers && outcome?.subject !== subject) {
    const known = rememberedOutcomes().get(subject) as Outcome<Answer> | undefined;
    if (known) setOutcome(known);
  }
  const latest = useRef({ subject, read, onPush });
  latest.current = { subject, read, onPush };
  const reads = useRef(0);

  const refresh = useCallback(async () => {
    const { subject, read } = latest.current;
    const thisRead = ++reads.current;
    if (subject === null) return;
    try {
      const answer = await read();
      if (thisRead === reads.current) setOutcome({ subject, answer, failed: false });
    } catch (error) {
      console.error('[useRequest] A read failed:', error);
      if (thisRead === reads.current) setOutcome({ subject, failed: true });
    }
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the subject and the key ask for another read
  useEffect(() => {
    void refresh();
    return () => void reads.current++;
  }, [subject, refreshKey, refresh]);

  useEffect(() => latest.current.onPush?.(refresh), [refresh]);

  useEffect(() => (onFocus ? onNewLook(refresh) : undefined), [onFocus, refresh]);

  const amend = useCallback((change: (answer: Answer) => Answer) => {
    setOutcome((shown) => {
      if (shown?.answer === undefined) return shown;
      const answer = change(shown.answer);
      return answer === shown.answer ? shown : { ...shown, answer };
    });
  }, []);

  useEffect(() => {
    if (!remembers || !outcome || outcome.failed) return;
    const known = rememberedOutcomes();
    known.delete(outcome.subject);
    known.set(outcome.subject, outcome);
    if (known.size > MOST_REMEMBERED) known.delete(known.keys().next().value);
  }, [remembers, outcome]);

  const current = outcome?.subject === subject ? outcome : undefined;
  const loading = subject !== null && !current;
  return useMemo(
    () => ({ answer: current?.answer, failed: current?.failed ?? false, loading, refresh, amend }),
    [current, loading, refresh, amend],
  );
}
