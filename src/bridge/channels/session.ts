/** Requests about the focus-time tracker and the main window. */
export interface SessionChannels {
  'session:getData': () => unknown;
  'session:reset': () => unknown;
  'window:requestFullscreen': () => unknown;
}
