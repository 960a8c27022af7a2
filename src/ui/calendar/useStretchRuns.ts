import type { DayRange } from '@workmosaic/shared';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { RunsForRange } from '../../bridge/channels/timeline.ts';
import { desktopApi } from '../desktopApi.ts';
import { type DayRun, runsRangeSignature, type StretchGroup, type TaskRow } from '../timeline/index.ts';

/** Reads the runs and the named stretches of some days, both ends included. */
export type RangeFetcher = (range: DayRange) => Promise<
  | {
      days?: Record<string, DayRun[]>;
      edits?: Record<string, StretchGroup[]>;
    }
  | null
  | undefined
>;

export interface StretchRuns {
  /** The days, joined with commas. */
  key: string;
  /** The signature of the stored rows that the runs were made from. */
  sig: string;
  days: Record<string, DayRun[]>;
  edits: Record<string, StretchGroup[]>;
}

export const STRETCH_CACHE_MAX_KEYS = 32;
/** The grid stays empty for this long while it waits for an answer, and then draws the plain rows. */
export const STRETCH_PENDING_MS = 150;

/** One cache for each fetcher. Each account has a fetcher of its own, so no answer crosses people. */
const STRETCH_RUNS_CACHE = new WeakMap<RangeFetcher, Map<string, StretchRuns>>();

function cacheOf(fetcher: RangeFetcher): Map<string, StretchRuns> {
  const cache = STRETCH_RUNS_CACHE.get(fetcher) ?? new Map<string, StretchRuns>();
  STRETCH_RUNS_CACHE.set(fetcher, cache);
  return cache;
}

function store(fetcher: RangeFetcher, runs: StretchRuns): void {
  const cache = cacheOf(fetcher);
  cache.delete(runs.key);
  cache.set(runs.key, runs);
  for (const oldest of cache.keys()) {
    if (cache.size <= STRETCH_CACHE_MAX_KEYS) break;
    cache.delete(oldest);
  }
}

/** Stores runs that were read before the page was there: it draws them at once, and then reads them again. */
export function keepAhead(
  fetcher: RangeFetcher,
  dayKeys: readonly string[],
  { days, edits }: RunsForRange,
): void {
  store(fetcher, { key: dayKeys.join(','), sig: '', days, edits });
}

const fingerprintOf = ({ days, edits }: Pick<StretchRuns, 'days' | 'edits'>) => JSON.stringify([days, edits]);

/** The fetched runs, or the known record if it says the same: what is drawn from that isn't built anew. */
function keepIfSame(known: StretchRuns | undefined, next: StretchRuns): StretchRuns {
  if (!known || fingerprintOf(known) !== fingerprintOf(next)) return next;
  return known.sig === next.sig ? known : { ...known, sig: next.sig };
}

export function useStretchRuns(
  dayKeys: readonly string[] | undefined,
  rows: readonly TaskRow[],
  fetcher: RangeFetcher | undefined,
): { runs: StretchRuns | undefined; pending: boolean } {
  const key = fetcher ? (dayKeys ?? []).join(',') : '';
  const sig = useMemo(() => (key ? runsRangeSignature(rows, key.split(',')) : ''), [rows, key]);
  const [stored, setStored] = useState<StretchRuns>();
  const [settledKey, setSettledKey] = useState('');
  const latestSig = useRef(sig);
  latestSig.current = sig;
  // A stretch gets a new name without any change of its rows, on another page too. So what this page hasn't read
  // since the last such change is drawn from the cache, and read again.
  const [readKeys] = useState(() => new Set<string>());
  useEffect(() => desktopApi()?.edits.onChanged(() => readKeys.clear()), [readKeys]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another signature asks for another read
  useEffect(() => {
    if (!key || !fetcher) return;
    let isCurrent = true;
    const settle = () => isCurrent && setSettledKey(key);
    const days = key.split(',');

    const load = async (forced: boolean) => {
      const askedSig = latestSig.current;
      if (!forced && readKeys.has(key) && cacheOf(fetcher).get(key)?.sig === askedSig) return settle();
      try {
        const answer = await fetcher({ fromDate: days[0], toDate: days[days.length - 1] });
        if (isCurrent && answer) {
          const next = { key, sig: askedSig, days: answer.days ?? {}, edits: answer.edits ?? {} };
          const runs = keepIfSame(cacheOf(fetcher).get(key), next);
          store(fetcher, runs);
          readKeys.add(key);
          setStored(runs);
        }
      } catch {
        // The plain rows are drawn instead.
      }
      settle();
    };

    void load(false);
    const timer = setTimeout(settle, STRETCH_PENDING_MS);
    const reload = () => void load(true);
    window.addEventListener('focus', reload);
    const removeListener = desktopApi()?.edits.onChanged(reload);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      window.removeEventListener('focus', reload);
      removeListener?.();
    };
  }, [key, sig, fetcher]);

  if (!key || !fetcher) return { runs: undefined, pending: false };
  const runs = cacheOf(fetcher).get(key) ?? (stored?.key === key ? stored : undefined);
  return { runs, pending: !runs && settledKey !== key };
}
