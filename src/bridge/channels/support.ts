/** Requests about setup nudges. */
export interface SupportChannels {
  'ads:uploadAccountConversion': (opts: unknown) => unknown;
  'setup:getItems': () => unknown;
  'setup:dismiss': (args?: unknown) => unknown;
  'setup:actionTaken': (args?: unknown) => unknown;
  'setup:openExtensions': () => unknown;
  'setupNudges:getState': () => unknown;
  'setupNudges:patchState': (patch: unknown) => unknown;
}
