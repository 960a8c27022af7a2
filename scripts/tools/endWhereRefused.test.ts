import { expect, it, vi } from 'vitest';
import { endWhereRefused } from './endWhereRefused.ts';

const bundlers = `Build failed with 1 error:

[UNHANDLEABLE_ERROR] Something went wrong inside the bundler.
Failed to write file in /project/dist/index.js

Caused by:
    No space left on device (os error 28)

Stack backtrace:
   0: <unknown>`;

const unreadable = `Build failed with 1 error:

[UNLOADABLE_DEPENDENCY] Could not load src/order.ts
    ╭─[ src/start.ts:17:25 ]
    │
 17 │ import { AT_LOAD } from "./order.ts";
    │                         ──────┬─────
    │                               ╰─────── Permission denied (os error 13)
────╯`;

it.each([
  { error: Object.assign(new Error('EACCES: no'), { code: 'EACCES', syscall: 'mkdir' }), told: 'EACCES: no' },
  {
    error: Object.assign(new Error('ENOENT: no'), { code: 'ENOENT', syscall: 'mkdir' }),
    told: 'nothing can be written there',
  },
  { error: Object.assign(new Error('disk is full'), { code: 'SQLITE_FULL' }), told: 'disk is full' },
  { error: new Error(bundlers), told: 'No space left on device (os error 28)' },
  { error: new Error(unreadable), told: null },
  { error: new TypeError('x is undefined'), told: null },
  { error: Object.assign(new Error('spawnSync git ENOENT'), { syscall: 'spawnSync git' }), told: null },
])('tells in a sentence only what the system refused: $told', ({ error, told }) => {
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const end = () => endWhereRefused('It failed', 'Mend that.')(error);
  if (!told) return expect(end).toThrow(error);
  end();
  expect(exit).toHaveBeenCalledWith(1);
  expect(write).toHaveBeenCalledWith(`\nIt failed: ${told}.\nMend that.\n`);
});
