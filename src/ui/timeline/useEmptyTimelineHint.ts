import { desktopApi } from '../desktopApi.ts';
import { useTaskEventsState } from '../state/index.ts';
import { useRequest } from '../useRequest.ts';

/** Whether to say that the first tasks are on their way: none are there yet, and tracking isn't paused. */
export function useEmptyTimelineHint(): boolean {
  const { tasks, primed } = useTaskEventsState();
  const { answer: tracking } = useRequest('tracking', () => desktopApi()?.tracking.getState(), {
    onPush: (refresh) => desktopApi()?.tracking.onStateChanged(refresh),
  });
  return primed && tasks.length === 0 && !tracking?.stopped;
}
