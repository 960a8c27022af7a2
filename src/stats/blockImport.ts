import type { SupabaseClient } from '@supabase/supabase-js';
import { messageOf, ONE_DAY_MS, type Settings } from '@workmosaic/shared';
import { getSupabaseClient } from '../auth/index.ts';
import type { BlockRow } from '../bridge/storeRows.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { formatDayInTz, resolveTimezone } from '../utils/dayInTz.ts';
import type { BlockStore } from './blockStore.ts';
import { type Account, signedInUser } from './signedInUser.ts';

/** Set in a person's file once their history is there. */
export const IMPORT_FLAG = 'import_v1_done';
export const IMPORT_DAYS = 90;
export const PAGE_SIZE = 1000;
/** Bounds the loop, not the data: no real history comes near. */
export const MAX_PAGES = 40;

const COLUMNS = 'id,occurred_at,url,app_name,page_title,reason,source,confidence,active_task_title,device_id';
const SWITCHED = 'account_switched_mid_import';

export interface BlockImportDeps {
  blockStore: Pick<BlockStore, 'ensureUser' | 'getMeta' | 'getUserId' | 'insertBlocks' | 'setMeta'> | null;
  authManager: Account | null;
  settingsManager: { getSettings(): Partial<Settings> } | undefined;
  getClient?: () => Pick<SupabaseClient, 'from'> | null;
  now?: () => number;
}

export type BlockImportResult =
  | { imported: 0; skipped: string }
  /** `skippedRows` are malformed ones of the backend's. */
  | { imported: number; skippedRows: number; error?: string };

/**
 * Copies the person's last 90 days of blocks from the backend into their file, once for each device. A failure
 * leaves the rest for the next sign-in or start; rows that are there already stay as they are.
 */
export async function runBlockImport(deps: BlockImportDeps): Promise<BlockImportResult> {
  const { blockStore, authManager, settingsManager, now = Date.now } = deps;
  const skipped = (reason: string) => ({ imported: 0, skipped: reason }) as const;
  if (!blockStore) return skipped('no_store');
  if (!(await authManager?.ensureValidToken())) return skipped('not_authenticated');
  const userId = signedInUser(authManager)?.id;
  if (!userId) return skipped('no_user_id');
  if (!blockStore.ensureUser(userId)) return skipped('store_unavailable');
  if (blockStore.getMeta(IMPORT_FLAG)) return skipped('already_done');
  const client = (deps.getClient ?? getSupabaseClient)();
  if (!client) return skipped('no_supabase_client');

  const timezone = resolveTimezone(settingsManager?.getSettings());
  const since = new Date(now() - IMPORT_DAYS * ONE_DAY_MS).toISOString();
  const result = { imported: 0, skippedRows: 0 };
  try {
    for (let page = 0; page < MAX_PAGES; page++) {
      const rows = await readPage(client, userId, since, page);
      if (rows.length === 0) break;
      // The one store of the process may have moved on to another person's file while the page was on its way.
      if (blockStore.getUserId() !== userId) throw new Error(SWITCHED);
      const blocks = rows.map((row) => toLocalRow(row, timezone)).filter((row) => row !== null);
      result.skippedRows += rows.length - blocks.length;
      const inserted = blockStore.insertBlocks(blocks);
      if (!inserted.success) throw new Error(inserted.error);
      result.imported += inserted.inserted;
      if (rows.length < PAGE_SIZE) break;
      if (page === MAX_PAGES - 1) {
        logAppError('block_import_truncated', { imported: result.imported, pages: MAX_PAGES });
      }
    }
  } catch (error) {
    const message = messageOf(error);
    console.warn('[BlockImport] import failed, the next start tries again:', message);
    logAppError('block_import_failed', { imported: result.imported, message });
    return { ...result, error: message };
  }
  if (blockStore.getUserId() !== userId) return { ...result, error: SWITCHED };
  blockStore.setMeta(IMPORT_FLAG, new Date(now()).toISOString());
  console.log(`[BlockImport] imported ${result.imported} block(s)`);
  return result;
}

type BackendRow = Partial<Omit<BlockRow, 'local_date'>> | null;

async function readPage(
  client: Pick<SupabaseClient, 'from'>,
  userId: string,
  since: string,
  page: number,
): Promise<BackendRow[]> {
  const { data, error } = await client
    .from('block_events')
    .select(COLUMNS)
    .eq('user_id', userId)
    .gte('occurred_at', since)
    .order('occurred_at', { ascending: false })
    // Rows of one instant need an order, too, or one could slip through between two pages.
    .order('id', { ascending: false })
    .range(page * PAGE_SIZE, (page + 1) * PAGE_SIZE - 1);
  if (error) throw new Error(error.message);
  // An answer without a list isn't an empty history: taken for one, it would end the import for good.
  if (!Array.isArray(data)) throw new Error('The answer is no list');
  return data as BackendRow[];
}

/** Null for a row without what a block needs: one bad old row must not hold up all others for ever. */
function toLocalRow(row: BackendRow, timezone: string): BlockRow | null {
  if (!row?.id || !row.occurred_at || !row.source) return null;
  const occurredAt = new Date(row.occurred_at);
  if (Number.isNaN(occurredAt.getTime())) return null;
  return {
    id: row.id,
    occurred_at: row.occurred_at,
    local_date: formatDayInTz(occurredAt, timezone),
    url: row.url ?? null,
    app_name: row.app_name ?? null,
    page_title: row.page_title ?? null,
    reason: row.reason ?? null,
    source: row.source,
    confidence: typeof row.confidence === 'number' ? row.confidence : null,
    active_task_title: row.active_task_title ?? null,
    device_id: row.device_id ?? null,
  };
}
