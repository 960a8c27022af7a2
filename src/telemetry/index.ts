/**
 * Product analytics of the background process, which also runs when no window does: single events, the daily
 * heartbeat and the state of a new installation. Events hold counts, flags and codes, never anything that was read.
 */

export { registerAdsHandlers } from './adsHandlers.ts';
export { type Capture, createCapture, orNull } from './capture.ts';
export { FirstSessionTelemetry } from './firstSession.ts';
export { collectGauges } from './gauges.ts';
export { startAnalyticsHeartbeat } from './heartbeat.ts';
