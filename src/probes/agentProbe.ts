import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { cutText, messageOf } from '@workmosaic/shared';
import type { Environment, PowerMonitor, Stop } from '../platform/platform.ts';
import type { FocusSensor, NativeReaders, PermissionManager } from '../sensing/index.ts';
import { orNull } from '../telemetry/index.ts';
import type { Clock } from '../utils/timers.ts';

const TICK_MS = 30_000;
const TITLE_CHARS = 80;

export interface AgentProbeNeeds extends Pick<NativeReaders, 'axHelper' | 'audioPresence'> {
  focusSensor: Pick<FocusSensor, 'getFrontmostAppInfo'>;
  permissionManager: Pick<PermissionManager, 'hasAccessibilityPermission'>;
  powerMonitor: Pick<PowerMonitor, 'getSystemIdleTime'>;
  env: Environment;
  userDataDir: string;
  clock: Clock;
}

/** Notes twice a minute whether the Accessibility reads, audio presence and the idle time work in this process. */
export function startAgentSpikeProbe(needs: AgentProbeNeeds): Stop {
  const path = join(needs.userDataDir, 'agent-spike-probe.jsonl');
  console.log(`[SPIKE] pid ${process.pid} writes to ${path} (WM_AGENT_SPIKE=1)`);
  if (!needs.axHelper.available) console.warn('[SPIKE] the ax-helper addon is missing: no title can be read');
  if (!needs.audioPresence.available)
    console.warn('[SPIKE] the audio-presence addon is missing: nothing is heard');
  let heartbeat = 0;
  const tick = async () => {
    const record = await observe(needs, ++heartbeat);
    console.log(lineOf(record));
    await appendFile(path, `${JSON.stringify(record)}\n`, { mode: 0o600 }).catch((error) =>
      console.warn('[SPIKE] probe write failed:', messageOf(error)),
    );
  };
  tick().catch((error) => console.warn('[SPIKE] tick0 failed:', messageOf(error)));
  return needs.clock.every(TICK_MS, () => {
    tick().catch((error) => console.warn('[SPIKE] tick failed:', messageOf(error)));
  });
}

async function observe(needs: AgentProbeNeeds, heartbeat: number) {
  const { axHelper, audioPresence } = needs;
  const front = orNull(() => needs.focusSensor.getFrontmostAppInfo());
  const pid = front?.pid ?? null;
  const read =
    pid === null
      ? { ok: false, title: '', error: 'no-frontmost-pid' }
      : await axHelper.getFocusedWindowTitle(pid);
  return {
    ts: new Date(needs.clock.now()).toISOString(),
    heartbeat,
    agent_pid: process.pid,
    uptime_s: Math.round(process.uptime()),
    accessibility_granted: needs.permissionManager.hasAccessibilityPermission(),
    ax_trusted: axHelper.isTrusted(),
    frontmost_app: front?.appName ?? null,
    frontmost_pid: pid,
    ax_title_ok: read.ok,
    ax_title: read.ok ? cutText(read.title, TITLE_CHARS) : null,
    ax_error: read.ok ? null : (read.error ?? null),
    audio_available: audioPresence.available,
    audio_audible: pid === null ? null : audioPresence.isAppAudible(pid),
    idle_seconds: orNull(() => needs.powerMonitor.getSystemIdleTime()),
    launchd_hint: needs.env.XPC_SERVICE_NAME ?? null,
  };
}

function lineOf(record: Awaited<ReturnType<typeof observe>>): string {
  return [
    `[SPIKE] hb=${record.heartbeat} pid=${record.agent_pid} up=${record.uptime_s}s`,
    `acc=${record.accessibility_granted} axTrust=${record.ax_trusted} app=${JSON.stringify(record.frontmost_app)}`,
    record.ax_title_ok ? `ax=OK ${JSON.stringify(record.ax_title)}` : `ax=FAIL(${record.ax_error})`,
    `audio=${record.audio_available}/${record.audio_audible} idle=${record.idle_seconds}s`,
  ].join(' ');
}
