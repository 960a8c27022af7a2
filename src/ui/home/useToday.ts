import { useEffect, useState } from 'react';

export const HOME_DAY_TICK_MS = 60_000;

const startOfToday = () => new Date().setHours(0, 0, 0, 0);

/** The current day; the same object until midnight, and another within a minute after it. */
export function useToday(): Date {
  const [today, setToday] = useState(() => new Date(startOfToday()));
  useEffect(() => {
    const tick = () => setToday((day) => (day.getTime() === startOfToday() ? day : new Date(startOfToday())));
    const timer = setInterval(tick, HOME_DAY_TICK_MS);
    return () => clearInterval(timer);
  }, []);
  return today;
}
