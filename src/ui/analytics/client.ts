import type { PostHog } from 'posthog-js/dist/module.no-external';
import { desktopApi } from '../desktopApi.ts';
import { pageValues } from '../product/index.ts';
import {
  firstTouchAttributionProps,
  getCachedDeviceAttribution,
  lastTouchAttributionProps,
} from './attribution.ts';

/**
 * The analytics service's client, or null in a build without a project key. It is loaded on demand, so that the
 * first paint never waits for it, and queued calls keep their order.
 */
let client: Promise<PostHog | null> = Promise.resolve(null);

async function readDeviceId(): Promise<string | null> {
  try {
    return (await desktopApi()?.getDeviceId()) ?? null;
  } catch (error) {
    console.warn('[analytics] Failed to read the device id:', error);
    return null;
  }
}

function withClient(use: (posthog: PostHog) => void): void {
  void client
    .then((posthog) => posthog && use(posthog))
    .catch((error) => console.warn('[analytics] Call failed:', error));
}

export const captureEvent = (event: string, properties: Record<string, unknown> = {}) =>
  withClient((posthog) => posthog.capture(event, properties));
/** For what happens just before the program ends: a queued event would never leave. */
export const captureEventAtOnce = (event: string, properties: Record<string, unknown>) =>
  withClient((posthog) => posthog.capture(event, properties, { send_instantly: true }));
export const setPersonProperties = (properties: Record<string, unknown>) =>
  withClient((posthog) => posthog.setPersonProperties(properties));
export const resetAnalyticsIdentity = () => withClient((posthog) => posthog.reset());
export function startSessionRecording(): void {
  // Later calls wait for the recorder too, or a stop might come before the start.
  client = client.then(async (posthog) => {
    if (posthog) await import('posthog-js/dist/posthog-recorder').catch(() => undefined);
    return posthog;
  });
  withClient((posthog) => posthog.startSessionRecording());
}
export const stopSessionRecording = () => withClient((posthog) => posthog.stopSessionRecording());

/** Attributes hold words too: the button that removes a site is named after it. */
const maskUnlessDrawn = (name: string, value: string, element?: Element) =>
  /^(class|style|_cssText)$/.test(name) || element instanceof SVGElement ? value : '*';

/** Starts the client; called once for each page load. */
export async function initAnalytics(): Promise<void> {
  if (!pageValues.analyticsKey) return;
  const reading = readDeviceId();
  // Set before anything is awaited, so that the page's first events wait for it.
  client = Promise.all([import('posthog-js/dist/module.no-external'), reading]).then(
    ([{ default: posthog }, deviceId]) => {
      posthog.init(pageValues.analyticsKey, {
        api_host: pageValues.analyticsHost,
        defaults: '2026-01-30',
        capture_pageview: false,
        // A click told by itself would carry the text of what was clicked, such as a task's name.
        autocapture: false,
        capture_dead_clicks: false,
        // What isn't refused here can be switched on from the service's side.
        capture_heatmaps: false,
        capture_performance: false,
        enable_recording_console_log: false,
        persistence: 'localStorage',
        disable_session_recording: true,
        // Its host could otherwise run any code in a page that reaches the background process.
        disable_external_dependency_loading: true,
        disable_surveys: true,
        // A recording runs while a person types a password and describes their work: it sees shapes, never words.
        session_recording: {
          maskAllInputs: true,
          maskTextSelector: '*',
          maskAttributeFn: maskUnlessDrawn,
          recordBody: false,
          recordHeaders: false,
        },
        ...(deviceId && { bootstrap: { distinctID: deviceId, isIdentifiedID: false } }),
      });
      posthog.register({ platform: 'desktop', ...(deviceId && { device_id: deviceId }) });
      return posthog;
    },
  );
  const deviceId = await reading;
  console.log('[analytics] Started', deviceId ? 'with the device id' : 'without a device id');
  await client.catch((error) => console.warn('[analytics] Failed to start:', error));
  getCachedDeviceAttribution(deviceId)
    .then((row) => {
      const properties = lastTouchAttributionProps(row);
      if (Object.keys(properties).length > 0) withClient((posthog) => posthog.register(properties));
    })
    .catch((error) => console.warn('[analytics] Failed to read the attribution:', error));
}

interface AnalyticsSession {
  user?: { id?: string; email?: string } | null;
}

/** Ties the events to the session's person. Runs at every sign-in and token refresh, so repeating it is harmless. */
export async function identifyAnalyticsUser(session: AnalyticsSession): Promise<void> {
  const { id: userId, email } = session.user ?? {};
  if (!userId) return console.warn('[analytics] A session without a user cannot be identified');
  const deviceId = await readDeviceId();
  withClient((posthog) =>
    posthog.identify(userId, { ...(email && { email }), ...(deviceId && { device_id: deviceId }) }),
  );
  if (!deviceId) return;
  await setAttributionProperties(deviceId).catch(() => undefined);
  if (email) await uploadConversionOnce(deviceId, userId, email);
}

async function setAttributionProperties(deviceId: string): Promise<void> {
  if (!pageValues.analyticsKey) return;
  const row = await getCachedDeviceAttribution(deviceId);
  const last = lastTouchAttributionProps(row);
  const first = firstTouchAttributionProps(row);
  if (Object.keys(last).length + Object.keys(first).length === 0) return;
  withClient((posthog) => posthog.setPersonProperties(last, first));
}

async function uploadConversionOnce(deviceId: string, userId: string, email: string): Promise<void> {
  const flag = `google_ads_account_uploaded_${userId}`;
  try {
    if (localStorage.getItem(flag) === 'true') return;
  } catch {
    // Unreadable storage counts as not uploaded. A second report does no harm: its receiver knows the order id.
  }
  try {
    const eventTimeIso = new Date().toISOString();
    const answer = (await desktopApi()?.ads.uploadAccountConversion({
      deviceId,
      userId,
      email,
      eventTimeIso,
    })) as { success?: boolean; data?: { skipped?: boolean } } | undefined;
    if (answer?.success || answer?.data?.skipped) localStorage.setItem(flag, 'true');
  } catch {
    // The next identification tries again.
  }
}
