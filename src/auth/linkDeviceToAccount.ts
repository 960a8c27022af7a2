import { getSupabaseClient } from './supabaseClient.ts';

/** Writes the device into the account's row when no device is there yet: the first one wins. */
export async function linkDeviceToAccount(userId: string, deviceId: string, nowMs: number): Promise<void> {
  const rows = () => getSupabaseClient().from('user_settings');
  const { data, error } = await rows().select('device_id').eq('user_id', userId).single();
  if (error || data.device_id) return;
  const link = { device_id: deviceId, linked_at: new Date(nowMs).toISOString() };
  const { error: refused } = await rows().update(link).eq('user_id', userId).is('device_id', null);
  if (refused) throw refused;
}
