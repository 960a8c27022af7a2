import type { ArgumentsOf } from '../bridge/channels.ts';
import { desktopApi } from './desktopApi.ts';

/** Reads rows of earlier days, which the pages don't hold. For `useRequest`: fails where they can't be read. */
export async function readStatsRange(range: ArgumentsOf<'stats:fetchRange'>[0]) {
  const answer = await desktopApi()?.stats.fetchRange(range);
  if (answer?.error) throw new Error(answer.error);
  return answer;
}
