import { onTestFinished, vi } from 'vitest';
import type { ExtensionAccount } from '../src/localServer/extensionSessions.ts';
import { LocalServer, type LocalServerOptions } from '../src/localServer/localServer.ts';
import {
  ScriptedExtension,
  type ScriptedExtensionOptions,
} from '../src/localServer/testing/scriptedExtension.ts';
import { createFakePlatform } from '../src/platform/fake/createFakePlatform.ts';
import type { FakeWindow } from '../src/platform/fake/fakeWindow.ts';
import { type RunningManagerOptions, runningManager } from '../src/settings/testing/testManager.ts';
import { JumpingClock } from '../src/utils/testing/jumpingClock.ts';

export interface TestLinkOptions
  extends Pick<LocalServerOptions, 'getRunningBrowsers' | 'getActivitySink' | 'people' | 'admittedIds'> {
  clock?: JumpingClock;
  account?: ExtensionAccount;
  settings?: RunningManagerOptions;
}

/** Waits for what travels over real sockets, which on a busy computer takes longer than the runner's one second. */
export const eventually = <Result>(check: () => Result | Promise<Result>) =>
  vi.waitFor(check, { timeout: 18_000, interval: 10 });

const aMac: TestLinkOptions['people'] = {
  os: 'darwin',
  tools: { run: async () => ({ code: 1, timedOut: false, stdout: '', stderr: '' }) },
};

/** A running link between the settings of a program, its main window and scripted extensions. */
export async function startTestLink({ account, settings, ...options }: TestLinkOptions = {}) {
  const clock = options.clock ?? new JumpingClock(Date.parse('2026-03-10T09:00:00Z'));
  const { platform } = createFakePlatform();
  const window = platform.windows.create({ role: 'main', title: '', show: false }) as FakeWindow;
  const { manager, services } = await runningManager({
    now: clock.now,
    timers: clock,
    getMainWindow: () => window,
    ...settings,
  });
  const server = new LocalServer(manager, window, account ?? null, {
    people: aMac,
    ...options,
    clock,
    ports: [0],
  });
  await server.start();
  onTestFinished(() => server.stop());
  services.localServer = server;

  const url = `http://127.0.0.1:${server.port}`;
  return {
    clock,
    manager,
    window,
    server,
    url,
    connect: (extension: ScriptedExtensionOptions = {}) =>
      ScriptedExtension.connect({ ports: [server.port!], ...extension }),
    /** Sends a request with the key. */
    ask: (path: string, init: RequestInit = {}) =>
      fetch(url + path, {
        ...init,
        headers: { 'x-api-key': server.apiKey, 'content-type': 'application/json', ...init.headers },
      }),
    /** The payloads of a push, in order. */
    pushes: (channel: string) =>
      window.pushes.filter(([name]) => name === channel).map(([, payload]) => payload),
  };
}
