import { useEffect, useState } from 'react';
import type { ControlAction, ControlState } from '../controlState.ts';

let last: Promise<unknown> = Promise.resolve();

/** Does something as the person at the computer, one after the other; the next state tells what changed. */
export function act(action: ControlAction): void {
  const send = () => fetch('do', { method: 'POST', body: JSON.stringify(action) });
  last = last.then(send, send);
}

/** The computer as it is now; null until the first answer, and `isGone` once the program has ended. */
export function useControlState(): { state: ControlState | null; isGone: boolean } {
  const [state, setState] = useState<ControlState | null>(null);
  const [isGone, setGone] = useState(false);
  useEffect(() => {
    const events = new EventSource('state');
    events.onmessage = ({ data }) => {
      setState(JSON.parse(data) as ControlState);
      setGone(false);
    };
    // The browser asks again by itself, so a restarted program is found.
    events.onerror = () => setGone(true);
    return () => events.close();
  }, []);
  return { state, isGone };
}
