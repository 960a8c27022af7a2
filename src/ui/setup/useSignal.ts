import { useCallback, useRef } from 'react';
import { useRequest } from '../useRequest.ts';

/**
 * A fact that the person may change outside this window, so it is read again at every focus. Null until it is known;
 * a read that fails leaves it as it was.
 */
export function useSignal<Value>(subject: string | null, read: () => Promise<Value> | undefined) {
  const { answer, loading, refresh, amend } = useRequest(subject, read, { onFocus: true, remembers: true });
  const last = useRef<{ subject: string | null; value: Value }>(undefined);
  if (answer !== undefined) last.current = { subject, value: answer };
  const set = useCallback((value: Value) => amend(() => value), [amend]);
  return { value: last.current?.subject === subject ? last.current.value : null, loading, refresh, set };
}
