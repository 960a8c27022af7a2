import { withoutKeyAsToken } from '@workmosaic/shared';
import { pageValues } from '../product/index.ts';

/** Which campaign first and last brought this device; one row for each device. */
export interface AttributionRow {
  device_id: string;
  first_utm_source: string | null;
  first_utm_medium: string | null;
  first_utm_campaign: string | null;
  first_seen_at: string | null;
  last_utm_source: string | null;
  last_utm_medium: string | null;
  last_utm_campaign: string | null;
  last_seen_at: string | null;
}

const FIRST_TOUCH = ['first_utm_source', 'first_utm_medium', 'first_utm_campaign', 'first_seen_at'] as const;
const LAST_TOUCH = ['last_utm_source', 'last_utm_medium', 'last_utm_campaign', 'last_seen_at'] as const;
const NO_SUCH_ROW = 'PGRST116';
const RETRY_DELAY_MS = 1000;

function filledOf(row: AttributionRow | null, keys: readonly (keyof AttributionRow)[]) {
  return Object.fromEntries(keys.filter((key) => row?.[key]).map((key) => [key, row?.[key]]));
}

export const firstTouchAttributionProps = (row: AttributionRow | null) => filledOf(row, FIRST_TOUCH);
export const lastTouchAttributionProps = (row: AttributionRow | null) => filledOf(row, LAST_TOUCH);

/** A client of the backend's tables that reads as nobody and keeps no session. */
export async function createAttributionClient() {
  const { createClient } = await import('@supabase/supabase-js');
  const { backendUrl, backendKey } = pageValues;
  return createClient(backendUrl, backendKey, {
    global: {
      fetch: (input, init) =>
        fetch(input, { ...init, headers: withoutKeyAsToken(init?.headers, backendKey) }),
    },
    auth: { autoRefreshToken: false, persistSession: false, detectSessionInUrl: false },
  });
}

export async function fetchDeviceAttribution(
  deviceId: string,
  attempts = 3,
  createClient = createAttributionClient,
): Promise<AttributionRow | null> {
  const client = await createClient().catch(() => null);
  if (!client) return null;
  for (let attempt = 1; attempt <= attempts; attempt++) {
    try {
      const { data, error } = await client
        .from('device_attribution')
        .select(['device_id', ...FIRST_TOUCH, ...LAST_TOUCH].join(','))
        .eq('device_id', deviceId)
        .limit(1)
        .single();
      if (error?.code === NO_SUCH_ROW) return null;
      if (data && !error) return data as unknown as AttributionRow;
    } catch {
      // Tried again below, like an error that the backend answered.
    }
    if (attempt < attempts) await new Promise((resolve) => setTimeout(resolve, attempt * RETRY_DELAY_MS));
  }
  return null;
}

let cached: AttributionRow | null = null;

/** The row of this device at once where it is known; it is then read again behind the caller's back. */
export async function getCachedDeviceAttribution(deviceId: string | null): Promise<AttributionRow | null> {
  if (!deviceId) return null;
  const read = fetchDeviceAttribution(deviceId).then((row) => {
    if (row) cached = row;
    return row;
  });
  return cached?.device_id === deviceId ? cached : read;
}
