import { desktopApi } from './desktopApi.ts';

/** Reports a failure of the page to the device's error log; never fails itself. */
export function logPageError(evt: string, props: Record<string, unknown> = {}): void {
  try {
    desktopApi()?.diagnostics.logError({ evt, props });
  } catch {
    // A page that cannot report its failure has nobody left to tell.
  }
}

const REPORTED_CHARS = 300;

/** The head of an error's text, short enough for the log. */
export function headOf(text: unknown, whenAbsent = ''): string {
  return (text === undefined || text === null ? whenAbsent : String(text)).slice(0, REPORTED_CHARS);
}

/** The words that an error brings along, if any: for screens that have a sentence of their own otherwise. */
export function ownMessageOf(error: unknown): string | undefined {
  if (typeof error === 'string') return error;
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' ? message : undefined;
}
