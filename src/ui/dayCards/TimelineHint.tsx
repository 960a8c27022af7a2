import { useEffect, useState } from 'react';
import { TextButton } from '../kit/index.ts';
import { useAuthState, useTaskEventsState } from '../state/index.ts';
import { useEmptyTimelineHint } from '../timeline/index.ts';

/** Mostly the rows are there before anybody could read that they are awaited. */
const LONG_READ_MS = 1000;

/** Whether nothing can be shown yet because the rows take long to come, as while their store is mended. */
function useLongRead(): boolean {
  const { tasks, primed, failed } = useTaskEventsState();
  const isReading = !primed && !failed && tasks.length === 0;
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    if (!isReading) return;
    const timer = setTimeout(() => setLong(true), LONG_READ_MS);
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [isReading]);
  return isReading && isLong;
}

/** Below a timeline that waits for an account, its rows or the first hour. */
export function TimelineHint() {
  const { isAuthenticated, isCheckingAuth, login } = useAuthState();
  const isReading = useLongRead();
  const isWaiting = useEmptyTimelineHint();
  if (isAuthenticated ? !isWaiting && !isReading : isCheckingAuth) return null;
  return (
    <p role="status" className="pt-3 text-center text-soft">
      {isAuthenticated ? (
        isReading ? (
          'Reading your timeline…'
        ) : (
          'Workmosaic is enabled, your work will be tracked here within 1 hour.'
        )
      ) : (
        <>
          Nothing is recorded until you sign in. <TextButton onClick={() => login()}>Sign in</TextButton>
        </>
      )}
    </p>
  );
}
