import { useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { useApp } from '../state/index.ts';

/** Whether to say that the first tasks are on their way: none are there yet, and tracking isn't paused. */
export function useEmptyTimelineHint(): boolean {
  const { tasks, primed } = useApp().taskEvents;
  const [isStopped, setIsStopped] = useState(false);
  useEffect(() => {
    let isMounted = true;
    const follow = (state: unknown) => {
      if (isMounted && state) setIsStopped(Boolean((state as { stopped?: boolean }).stopped));
    };
    const removeListener = desktopApi()?.tracking.onStateChanged(follow);
    desktopApi()
      ?.tracking.getState()
      .then(follow, () => {});
    return () => {
      isMounted = false;
      removeListener?.();
    };
  }, []);
  return primed && tasks.length === 0 && !isStopped;
}
