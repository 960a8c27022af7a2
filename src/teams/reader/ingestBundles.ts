import { setImmediate as nextTurn } from 'node:timers/promises';
import { isFilledText } from '@workmosaic/shared';
import type { TeamRecord } from '../../bridge/channels/teams.ts';
import { openBundle } from '../bundle/openBundle.ts';
import type { LoopLog } from '../loopLog.ts';
import { isDayKey } from '../store/readTeamFile.ts';
import type { TeamStore } from '../store/teamStore.ts';
import type { RelayRow, TeamClient } from '../teamClient.ts';

/** The relay stamps a row before it commits it, so a later stamp can become visible ahead of an earlier one. */
export const WATERMARK_LOOKBACK_MS = 60_000;
export const PAGE_LIMIT = 1000;
export const MAX_PAGES = 50;
/** The whole program waits while rows are opened and written, so this work pauses after so many milliseconds. */
const TURN_MS = 8;

export interface Ingest {
  client: Pick<TeamClient, 'fetchBundles'>;
  team: Pick<TeamRecord, 'team_id' | 'public_key'>;
  privateKey: Uint8Array;
  store: Pick<TeamStore, 'getWatermark' | 'setWatermark' | 'replaceDay' | 'noteUnreadDay'>;
  /** Whether the loop was stopped; checked after every await. */
  isOver(): boolean;
  log: LoopLog;
}

/** Writes the relay's new bundles to a team's store. True only when none is left to fetch. */
export async function ingestBundles(ingest: Ingest): Promise<boolean> {
  const { client, team, store, isOver, log } = ingest;
  const watermarkMs = Date.parse(store.getWatermark() ?? '');
  let since = Number.isNaN(watermarkMs) ? null : new Date(watermarkMs - WATERMARK_LOOKBACK_MS).toISOString();
  for (let pages = 0; pages < MAX_PAGES; pages++) {
    const page = await client.fetchBundles(team.team_id, since);
    if (isOver()) return false;
    if (!page.success) {
      log('fetch_failed');
      return false;
    }
    const { mark, isComplete } = await ingestPage(ingest, page.data);
    if (isOver()) return false;
    if (mark) store.setWatermark(mark);
    if (!isComplete || page.data.length < PAGE_LIMIT) return isComplete;
    // Only the first page looks back: from here on that could bring the same full page again and again.
    since = mark ?? since;
  }
  log('page_cap_hit');
  return false;
}

/** `mark` is the new watermark. It passes rows that can't be opened, but none that the store failed to write. */
async function ingestPage(
  { team, privateKey, store, isOver, log }: Ingest,
  rows: readonly RelayRow[],
): Promise<{ mark: string | null; isComplete: boolean }> {
  let mark: string | null = null;
  let skipped = 0;
  let isComplete = true;
  let turnEndsMs = performance.now() + TURN_MS;
  for (const row of rows) {
    if (performance.now() >= turnEndsMs) {
      await nextTurn();
      turnEndsMs = performance.now() + TURN_MS;
    }
    const isWhole =
      isFilledText(row.member_user_id) && isDayKey(row.local_date) && isFilledText(row.staged_at);
    const bundle = isWhole ? await openBundle(row, team.public_key, privateKey) : null;
    if (isOver()) return { mark: null, isComplete: false };
    if (!bundle) skipped++;
    if (isWhole) {
      const day = {
        teamId: team.team_id,
        memberUserId: row.member_user_id,
        localDate: row.local_date,
        stagedAt: row.staged_at,
      };
      const written = bundle
        ? store.replaceDay({
            ...day,
            memberName: bundle.display_name,
            tz: bundle.tz,
            blocks: bundle.blocks,
            workItems: bundle.work_items,
            edits: bundle.edits,
            doneReady: bundle.done_ready,
            done: bundle.done,
          })
        : store.noteUnreadDay(day);
      isComplete = written.success;
      if (!isComplete) break;
    }
    if (Date.parse(row.staged_at) >= (mark ? Date.parse(mark) : 0)) mark = row.staged_at;
  }
  if (!isComplete) log('replace_failed');
  if (skipped > 0) log('bundles_skipped', skipped);
  return { mark, isComplete };
}
