import { messageOf } from '@workmosaic/shared';
import { useEffect, useState } from 'react';
import type { StatsEvent } from '../../bridge/statsEvents.ts';
import { desktopApi } from '../desktopApi.ts';
import { type CurrentWork, currentWork, keepSameWork, NO_WORK } from './liveTask.ts';

const LIVE_POLL_MS = 20_000;

/**
 * What the person is on, which grows while the window is looked at. It keeps its identity while it says the same, so
 * that what is drawn from it isn't built anew. A change of account and a pause's begin or end read it at once.
 */
export function useLiveTask(): CurrentWork {
  const [work, setWork] = useState(NO_WORK);
  useEffect(() => {
    let latest = 0;
    async function read() {
      const request = ++latest;
      try {
        const answer = await desktopApi()?.tasks.getLive();
        const next = answer ? currentWork(answer, Date.now()) : NO_WORK;
        if (request === latest) setWork((shown) => keepSameWork(shown, next));
      } catch (error) {
        const message = messageOf(error).slice(0, 300);
        desktopApi()?.diagnostics.logError({ evt: 'renderer_live_poll_failed', props: { message } });
      }
    }
    const readWhenVisible = () => {
      if (!document.hidden) read();
    };

    const followRows = (event: StatsEvent) => {
      if (event.kind !== 'tasks_tail_replaced' || !event.workNow) return;
      // An answer that is on its way may be from before.
      latest++;
      const next = currentWork(event.workNow, Date.now());
      setWork((shown) => keepSameWork(shown, next));
    };

    readWhenVisible();
    const poll = setInterval(readWhenVisible, LIVE_POLL_MS);
    document.addEventListener('visibilitychange', readWhenVisible);
    const removeOfPause = desktopApi()?.tracking.onStateChanged(readWhenVisible);
    const stopFollowing = desktopApi()?.stats.onEvent(followRows);
    const removeListener = desktopApi()?.auth.onAuthStateChange((session) => {
      // A refreshed token is told like this too, and mustn't make the block blink.
      setWork((shown) => (personOf(shown) === session?.user?.id ? shown : NO_WORK));
      read();
    });
    return () => {
      latest = -1;
      clearInterval(poll);
      document.removeEventListener('visibilitychange', readWhenVisible);
      stopFollowing?.();
      removeListener?.();
      removeOfPause?.();
    };
  }, []);
  return work;
}

/** In a pause, nothing but what waits for a name is left to tell. */
const personOf = ({ live, unnamed, waiting }: CurrentWork) => (live ?? unnamed ?? waiting[0])?.user_id;
