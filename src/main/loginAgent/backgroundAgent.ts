import { messageOf } from '@workmosaic/shared';
import type { AgentStatus } from '../../bridge/channels/platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { logToFile } from '../../utils/logToFile.ts';
import { createMacAgent } from './macAgent.ts';
import { createWindowsAgent } from './windowsAgent.ts';

export interface AgentResult {
  ok: boolean;
  /** Empty on success. */
  error: string;
}

/** One system's way of starting the program at login. Every call may fail. */
export interface LoginAgentSystem {
  isSupported(): boolean;
  register(): Promise<AgentResult>;
  unregister(): Promise<AgentResult>;
  status(): Promise<AgentStatus>;
  /** Opens the page on which the person can allow the agent again. */
  openSettings(): Promise<boolean>;
}

export type BackgroundAgent = ReturnType<typeof createBackgroundAgent>;

/**
 * The program runs from login, started with `--agent`. Every start registers that again and only quitting completely
 * takes it back; the person's own switch is the system's. A program that was started from the project has no part in
 * it: what is registered is the packaged one.
 */
export function createBackgroundAgent(platform: Platform) {
  const system = platform.app.packaged ? systemOf(platform) : null;
  const isSupported = (): boolean => {
    try {
      return system?.isSupported() === true;
    } catch {
      return false;
    }
  };

  return {
    isSupported,
    async status(): Promise<AgentStatus> {
      try {
        return system && isSupported() ? await system.status() : 'unsupported';
      } catch {
        return 'unsupported';
      }
    },
    async openLoginItemsSettings(): Promise<boolean> {
      try {
        return (await system?.openSettings()) === true;
      } catch {
        return false;
      }
    },
    /** Brings the registration in line with `enabled`; safe at any time. */
    async reconcile(enabled: boolean): Promise<AgentResult> {
      if (!system || !isSupported()) return { ok: false, error: 'unsupported' };
      const change = () => (enabled ? system.register() : system.unregister());
      const result = await change().catch((error) => ({ ok: false, error: messageOf(error) }));
      if (!result.ok) logToFile(`[AGENT] ${enabled ? 'register' : 'unregister'} failed: ${result.error}`);
      return result;
    },
  };
}

function systemOf(platform: Platform): LoginAgentSystem | null {
  const { os } = platform.app;
  if (os === 'win32') return createWindowsAgent(platform);
  return os === 'darwin' ? createMacAgent(platform.addons) : null;
}
