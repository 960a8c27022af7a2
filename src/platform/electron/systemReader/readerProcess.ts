import type { ParentPort } from '../../platform.ts';
import * as mac from './macCalls.ts';
import type { SystemAnswer, SystemQuestion } from './systemCalls.ts';
import * as windows from './windowsCalls.ts';

const { parentPort } = process as unknown as { parentPort: ParentPort };
const create = process.platform === 'darwin' ? mac.create : windows.create;
/** Each is prepared when it is first asked for: what a system lacks takes nothing else with it. */
const calls: Partial<Record<string, (about: never) => unknown>> = {};

parentPort.on('message', ({ data }) => {
  const [id, call, about] = data as SystemQuestion;
  const answer = (...rest: [answer: unknown, failure: string | null]) =>
    parentPort.postMessage([id, ...rest] satisfies SystemAnswer);
  try {
    calls[call] ??= create[call]();
    answer(calls[call](about as never), null);
  } catch (error) {
    answer(null, (error as Error).message);
  }
});
