let backendStart: Promise<unknown> = Promise.resolve();

/** Makes every request to the backend wait until this program has started it; other requests don't wait. */
export function waitForBackend(start: Promise<unknown>): void {
  backendStart = start.catch((error: unknown) =>
    console.error('[DESKTOP] The backend did not start:', error),
  );
}

export function backendIsOpen(): Promise<unknown> {
  return backendStart;
}

/** `fetch`, for everything that goes to the backend. */
export async function fetchBackend(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  await backendStart;
  return fetch(input, init);
}
