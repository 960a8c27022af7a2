import { logAppError } from './appErrorsLogger.ts';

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

/** `fetch`, for everything that goes to the backend. The log says why it could not be reached. */
export async function fetchBackend(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  await backendStart;
  try {
    return await fetch(input, init);
  } catch (error) {
    const isGivenUp = (error as Error).name === 'AbortError';
    if (!isGivenUp) logAppError('backend_unreachable', { reason: rootCauseOf(error) });
    throw error;
  }
}

/** What stands behind an error: `fetch` itself only says that it failed, also where a proxy refused the connection. */
export function rootCauseOf(error: unknown): string {
  const { cause, code, message } = error as { cause?: unknown; code?: unknown; message?: string };
  if (cause) return rootCauseOf(cause);
  return typeof code === 'string' ? code : (message ?? String(error));
}
