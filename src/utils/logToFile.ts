import { appendFileSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from './atomicFile.ts';
import { endsInsideLine } from './jsonlTail.ts';

export const LOG_MAX_SIZE = 1024 * 1024;

let logPath: string | null = null;
let now = Date.now;

/** Names the folder of `blocking.log`, and the clock that dates its lines. Until it is called, nothing is logged. */
export function setLogFolder(folder: string, clockNow = Date.now): void {
  logPath = join(folder, 'blocking.log');
  now = clockNow;
}

/** Appends one dated line to `blocking.log`. Never fails. */
export function logToFile(message: string): void {
  if (logPath === null) return;
  try {
    appendLogLine(logPath, message, new Date(now()));
  } catch {
    // The plain log is a convenience; nothing may depend on it.
  }
}

export function appendLogLine(path: string, message: string, at: Date): void {
  try {
    if (statSync(path).size > LOG_MAX_SIZE) keepNewerHalf(path);
  } catch {
    // No file yet, or one that cannot be trimmed now.
  }
  const lineStart = endsInsideLine(path) ? '\n' : '';
  appendFileSync(path, `${lineStart}[${at.toISOString()}] ${message}\n`, { mode: 0o600 });
}

function keepNewerHalf(path: string): void {
  const text = readFileSync(path, 'utf8');
  const lineEnd = text.indexOf('\n', Math.floor(text.length / 2));
  if (lineEnd >= 0) replaceFileSync(path, text.slice(lineEnd + 1));
}
