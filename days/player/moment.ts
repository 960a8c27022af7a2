import fs, { openSync, readFileSync, writeFileSync } from 'node:fs';

const WIDTH = 16;
/** Taken before `refuseWrites` can replace it, so that it goes on when the program's own writes are refused. */
const { writeSync } = fs;

/** The instant that a played process has reached, in a file: it outlives the process, however that ends. */
export function momentWriter(path: string): (instantMs: number) => void {
  const file = openSync(path, 'r+');
  return (instantMs) => void writeSync(file, textOf(instantMs), 0);
}

export function beginMoment(path: string, instantMs: number): void {
  writeFileSync(path, textOf(instantMs));
}

const textOf = (instantMs: number): string => String(instantMs).padStart(WIDTH);

export function readMoment(path: string): number {
  return Number(readFileSync(path, 'utf8'));
}
