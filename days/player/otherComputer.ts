import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import type { DayPlayer, DayPlayerOptions } from './dayPlayer.ts';
import type { Setting } from './recordedDay.ts';

type Played = Pick<DayPlayer, 'begin' | 'passUntil' | 'happen' | 'ask'>;
export interface Call {
  method: keyof Played;
  args: unknown[];
}
export type OtherComputerOptions = Pick<DayPlayerOptions, 'backend' | 'folder' | 'account'>;
export type OtherComputer = Omit<Played, 'begin'> & { switchOff(): Promise<void> };

/**
 * One more person with a computer of their own, signed in on the same backend. A program takes its whole process, so
 * this one has another; it does one thing at a time.
 */
export async function startOtherComputer(
  { platform, timezone, start, settings }: Setting,
  { backend: { url, anonKey }, ...options }: OtherComputerOptions,
): Promise<OtherComputer> {
  const given = [
    { platform, timezone, start, settings },
    { ...options, backend: { url, anonKey } },
  ];
  const child = fork(join(import.meta.dirname, 'otherComputerProcess.ts'), [JSON.stringify(given)], {
    execArgv: ['--import', 'tsx'],
    serialization: 'advanced',
  });
  const ended = once(child, 'exit');
  const waiting: AwaitedAnswer[] = [];
  child.on('message', ({ answer, error }: { answer?: unknown; error?: string }) => {
    const { resolve, reject } = waiting.shift()!;
    if (error === undefined) resolve(answer);
    else reject(new Error(`${options.account}: ${error}`));
  });
  child.on('exit', () => {
    for (const { reject } of waiting.splice(0))
      reject(new Error(`The computer of ${options.account} went off`));
  });
  const remote = <Method extends keyof Played>(method: Method) =>
    ((...args: unknown[]) =>
      new Promise((resolve, reject) => {
        waiting.push({ resolve, reject });
        child.send({ method, args } satisfies Call, (error) => error && reject(error));
      })) as Played[Method];

  await remote('begin')();
  return {
    passUntil: remote('passUntil'),
    happen: remote('happen'),
    ask: remote('ask'),
    async switchOff() {
      child.kill('SIGKILL');
      await ended;
    },
  };
}

interface AwaitedAnswer {
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

/** Lets time pass on several computers, none more than a minute ahead of another. */
export async function passTogether(
  computers: readonly Pick<Played, 'passUntil'>[],
  fromMs: number,
  untilMs: number,
): Promise<void> {
  const stepMs = computers.length > 1 ? ONE_MINUTE_MS : untilMs - fromMs;
  let nextMs = fromMs;
  do {
    nextMs = Math.min(untilMs, nextMs + stepMs);
    await Promise.all(computers.map((computer) => computer.passUntil(nextMs)));
  } while (nextMs < untilMs);
}
