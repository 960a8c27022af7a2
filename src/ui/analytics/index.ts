/**
 * The pages' product analytics: events, the person's properties and where the installation came from. The client
 * loads on demand, and only in a build that has a key.
 */
export {
  captureEvent,
  captureEventAtOnce,
  identifyAnalyticsUser,
  initAnalytics,
  resetAnalyticsIdentity,
  setPersonProperties,
  startSessionRecording,
  stopSessionRecording,
} from './client.ts';
