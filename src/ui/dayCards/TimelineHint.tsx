import { TextButton } from '../kit/index.ts';
import { useAuthState } from '../state/index.ts';
import { useEmptyTimelineHint } from '../timeline/index.ts';

/** Below a timeline: what it waits for, which is an account or the first hour. */
export function TimelineHint() {
  const { isAuthenticated, isCheckingAuth, login } = useAuthState();
  const isWaiting = useEmptyTimelineHint();
  if (isAuthenticated ? !isWaiting : isCheckingAuth) return null;
  return (
    <p role="status" className="pt-3 text-center text-soft">
      {isAuthenticated ? (
        'Workmosaic is enabled, your work will be tracked here within 1 hour.'
      ) : (
        <>
          Nothing is recorded until you sign in. <TextButton onClick={() => login()}>Sign in</TextButton>
        </>
      )}
    </p>
  );
}
