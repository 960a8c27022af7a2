import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import type { DayResults } from '../days/player/playDay.ts';

const root = resolve(import.meta.dirname, '..');
export const LIMIT_MS = 300_000;

const A_TUESDAY = { platform: 'darwin', timezone: 'Europe/Berlin', start: '2026-03-10T09:00:00+01:00' };

/** A process of its own for every day: the player takes the time zone and the network of the whole process. */
export async function playFile(path: string, flags: string[] = [], env = process.env): Promise<string> {
  const command = ['--import', 'tsx', 'scripts/day.ts', path, ...flags];
  const options = { cwd: root, env, maxBuffer: Number.POSITIVE_INFINITY };
  return (await promisify(execFile)(process.execPath, command, options)).stdout;
}

/** Unless it says otherwise, the recording is of a Mac in Berlin, from nine on 10 March 2026. */
export async function playRecording(day: object, flags?: string[], env?: NodeJS.ProcessEnv): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'day-'));
  try {
    const path = join(folder, 'day.json');
    writeFileSync(path, JSON.stringify({ ...A_TUESDAY, ...day }));
    return await playFile(path, flags, env);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** Everything that a recording leaves. */
export async function allOf(day: object, env?: NodeJS.ProcessEnv): Promise<DayResults> {
  return JSON.parse(await playRecording(day, ['--all'], env));
}
