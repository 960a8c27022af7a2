import { LOCAL_BACKEND_ANON_KEY, orElse } from '@workmosaic/shared';
import { appConfig } from '../utils/appConfig.ts';
import { fetchBackend } from '../utils/fetchBackend.ts';
import { within } from '../utils/within.ts';

export const QUIT_CAPTURE_MAX_WAIT_MS = 800;
const CAPTURE_TIMEOUT_MS = 15_000;

type Properties = Record<string, unknown>;

export interface CaptureNeeds {
  appVersion: string;
  now(): number;
  getDeviceId(): string | null | undefined;
  getUserId(): string | null | undefined;
}

export type Capture = ReturnType<typeof createCapture>;

/** Sends events under the identity that the pages use. Calls never throw, and return whether the event was taken. */
export function createCapture({ appVersion, now, getDeviceId, getUserId }: CaptureNeeds) {
  async function captureFromMain(event: string, properties: Properties = {}): Promise<boolean> {
    const target = analyticsTarget();
    if (!target) return false;
    const device_id = orNull(getDeviceId) ?? undefined;
    const distinct_id = orNull(getUserId) ?? device_id;
    if (!distinct_id) return false;
    const base = { distinct_id, platform: 'desktop', process: 'main', device_id, app_version: appVersion };
    try {
      const response = await fetchBackend(`${target.host}/capture/`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({
          api_key: target.key,
          event,
          distinct_id,
          properties: { ...base, ...properties },
          timestamp: new Date(now()).toISOString(),
        }),
        signal: AbortSignal.timeout(CAPTURE_TIMEOUT_MS),
      });
      await response.body?.cancel();
      return response.ok;
    } catch {
      return false;
    }
  }

  return {
    captureFromMain,
    /** Gives up after a moment, so that a quit never waits for the network. */
    captureBeforeQuit: async (event: string, properties?: Properties) =>
      (await within(QUIT_CAPTURE_MAX_WAIT_MS, captureFromMain(event, properties))) === true,
  };
}

/** Without an analytics service, events go to the local backend, or nowhere when a hosted backend is in use. */
function analyticsTarget(): { host: string; key: string } | null {
  const { analyticsHost, analyticsKey, supabaseUrl, supabaseAnonKey } = appConfig;
  if (analyticsHost && analyticsKey) return { host: analyticsHost, key: analyticsKey };
  return supabaseAnonKey === LOCAL_BACKEND_ANON_KEY ? { host: supabaseUrl, key: supabaseAnonKey } : null;
}

export function orNull<Value>(read: () => Value | null | undefined): Value | null {
  return orElse(read, null) ?? null;
}
