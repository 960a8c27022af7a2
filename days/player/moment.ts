import { openSync, readFileSync, writeSync } from 'node:fs';

const WIDTH = 16;

/** The instant that a played process has reached, in a file: it outlives the process, however that ends. */
export function momentWriter(path: string): (instantMs: number) => void {
  const file = openSync(path, 'w');
  return (instantMs) => void writeSync(file, String(instantMs).padStart(WIDTH), 0);
}

export function readMoment(path: string): number {
  return Number(readFileSync(path, 'utf8'));
}
