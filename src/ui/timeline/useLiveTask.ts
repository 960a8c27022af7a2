import { messageOf } from '@workmosaic/shared';
import { useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { sameTaskEntry } from './liveTask.ts';
import type { TaskRow } from './taskRow.ts';

const LIVE_POLL_MS = 20_000;

/**
 * Today's open block, which grows while the window is looked at. It keeps its identity while it says the same, so
 * that what is drawn from it isn't built anew. A change of account reads it at once.
 */
export function useLiveTask(): TaskRow | null {
  const [live, setLive] = useState<TaskRow | null>(null);
  useEffect(() => {
    let latest = 0;
    async function read() {
      const request = ++latest;
      try {
        const answer = await desktopApi()?.tasks.getLive();
        const next = (answer?.liveBlock ?? null) as TaskRow | null;
        if (request === latest) setLive((shown) => (sameTaskEntry(shown, next) ? shown : next));
      } catch (error) {
        const message = messageOf(error).slice(0, 300);
        desktopApi()?.diagnostics.logError({ evt: 'renderer_live_poll_failed', props: { message } });
      }
    }
    const readWhenVisible = () => {
      if (!document.hidden) read();
    };

    readWhenVisible();
    const poll = setInterval(readWhenVisible, LIVE_POLL_MS);
    document.addEventListener('visibilitychange', readWhenVisible);
    const removeListener = desktopApi()?.auth.onAuthStateChange((session) => {
      // A refreshed token is told like this too, and mustn't make the block blink.
      setLive((shown) => (shown?.user_id === session?.user?.id ? shown : null));
      read();
    });
    return () => {
      latest = -1;
      clearInterval(poll);
      document.removeEventListener('visibilitychange', readWhenVisible);
      removeListener?.();
    };
  }, []);
  return live;
}
