let opening: Promise<unknown> = Promise.resolve();

/** For a backend that this program starts itself: only what goes there waits for it. */
export function waitForBackend(start: Promise<unknown>): void {
  opening = start.catch((error: unknown) => console.error('[DESKTOP] The backend did not start:', error));
}

export function backendIsOpen(): Promise<unknown> {
  return opening;
}

/** `fetch`, for everything that goes to the backend. */
export async function fetchBackend(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  await opening;
  return fetch(input, init);
}
