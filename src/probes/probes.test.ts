import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createNativeReaders } from '../sensing/index.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { startAgentSpikeProbe } from './agentProbe.ts';
import { startMicProbe } from './micProbe.ts';

const withoutAddons = () => createNativeReaders({ os: 'linux', addons: { load: () => null } });

it('the agent probe says which add-ons are missing, and goes on', async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'probes-'));
  onTestFinished(() => rmSync(userDataDir, { recursive: true }));
  const warn = vi.spyOn(console, 'warn');
  const clock = new JumpingClock(0);
  const getFrontmostAppInfo = vi.fn().mockReturnValueOnce({ appName: 'Mail', pid: 7 });
  startAgentSpikeProbe({
    ...withoutAddons(),
    focusSensor: { getFrontmostAppInfo },
    permissionManager: { hasAccessibilityPermission: () => true },
    powerMonitor: { getSystemIdleTime: () => 3 },
    env: {},
    userDataDir,
    clock,
  });
  await clock.advanceTo(30_000);
  const lines = readFileSync(join(userDataDir, 'agent-spike-probe.jsonl'), 'utf8').trim().split('\n');
  expect(lines.map((line) => JSON.parse(line))).toMatchObject([
    { heartbeat: 1, frontmost_app: 'Mail', ax_error: 'ax-helper-unavailable', audio_available: false },
    { heartbeat: 2, frontmost_app: null, ax_error: 'no-frontmost-pid', audio_audible: null },
  ]);
  expect(warn.mock.calls.join()).toMatch(/ax-helper addon is missing.*audio-presence addon is missing/);
});

it('the microphone probe prints changes and a heartbeat, or what it lacks', async () => {
  const clock = new JumpingClock(0);
  const lines: string[] = [];
  const needs = {
    os: 'darwin' as const,
    osRelease: '23.5',
    clock,
    print: (line: string) => lines.push(line),
  };
  const holder = {
    pid: 7,
    name: 'Helper',
    bundleId: 'com.example',
    responsiblePid: 3,
    responsibleName: 'Arc',
  };
  const audioPresence = {
    available: true,
    micHolders: () => [holder],
    isAppAudible: () => clock.now() >= 10_000,
  };
  startMicProbe({ ...needs, audioPresence });
  await clock.advanceTo(75_000);
  expect(lines.slice(1)).toEqual([
    '1970-01-01T00:00:00.000Z START  holders=1: 7 Helper (com.example) -> app 3 Arc audible=false',
    '1970-01-01T00:00:10.000Z CHANGE holders=1: 7 Helper (com.example) -> app 3 Arc audible=true',
    '1970-01-01T00:01:10.000Z HB     holders=1: 7 Helper (com.example) -> app 3 Arc audible=true',
  ]);
  expect(() => startMicProbe({ ...needs, ...withoutAddons() })).toThrow(
    'micProbe: audio-presence addon unavailable (darwin 23.5); needs macOS 14.4+ and a built addon',
  );
});
