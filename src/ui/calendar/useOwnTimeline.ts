import { hostTimezone } from '@workmosaic/shared';
import { desktopApi } from '../desktopApi.ts';
import type { FirstAnswers } from '../firstAnswers.ts';
import { useSettingsState } from '../state/index.ts';
import { keepAhead, type RangeFetcher } from './useStretchRuns.ts';

/** The zone that the person set, else the computer's. */
export function useTimezone(): string {
  const { settings } = useSettingsState();
  return settings.timezone || hostTimezone();
}

const readOwnStretches = (): RangeFetcher => async (range) => desktopApi()?.tasks.runsForRange(range);

let own: { userId: string | undefined; fetcher: RangeFetcher } | undefined;

/**
 * Reads the signed-in person's stretches. All pages share one reader, and with it what it has read, so that a page
 * draws at once when the person comes back to it; another account gets a reader of its own.
 */
export const useStretchFetcher = (userId: string | undefined): RangeFetcher => ownFetcher(userId);

function ownFetcher(userId: string | undefined): RangeFetcher {
  if (!own || own.userId !== userId) own = { userId, fetcher: readOwnStretches() };
  return own.fetcher;
}

/** Has the first page draw the stretches that were read before it. */
export function keepFirstStretches({ user, stretches }: FirstAnswers): void {
  const userId = user.peek()?.id;
  const answer = stretches.take();
  if (userId && answer) keepAhead(ownFetcher(userId), stretches.days, answer);
}
