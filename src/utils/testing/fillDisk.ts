import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { onTestFinished, vi } from 'vitest';

const BLOCK_SIZE = 4096;

/** Until the test is over, no block is free for what is written synchronously: a file can only fill those it has. */
export function fillDisk(): void {
  const write = fs.writeSync;
  const refusing = vi.spyOn(fs, 'writeSync').mockImplementation(((
    file: number,
    bytes: Uint8Array,
    offset: number,
    length: number,
    position: number,
  ) => {
    const room = Math.ceil(fs.fstatSync(file).size / BLOCK_SIZE) * BLOCK_SIZE - position;
    if (room <= 0) throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
    return write(file, bytes, offset, Math.min(length, room), position);
  }) as typeof write);
  syncBuiltinESMExports();
  onTestFinished(() => {
    refusing.mockRestore();
    syncBuiltinESMExports();
  });
}
