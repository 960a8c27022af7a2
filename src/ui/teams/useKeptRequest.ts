import { useRef } from 'react';
import { useRequest } from '../useRequest.ts';

/**
 * `useRequest` for a screen of one account and team, whose last good answer stays through a failure and through the
 * next read. A refusal counts as a failure.
 */
export function useKeptRequest<Answer extends { success: boolean }>(
  subject: unknown,
  read: () => Promise<Answer | undefined> | undefined,
  options?: Parameters<typeof useRequest>[2],
) {
  const { answer, failed, refresh } = useRequest(subject, async () => (await read()) ?? null, options);
  const kept = useRef<Extract<Answer, { success: true }>>(undefined);
  if (answer?.success) kept.current = answer as typeof kept.current;
  return { answer: kept.current, failed: failed || (answer !== undefined && !answer?.success), refresh };
}
