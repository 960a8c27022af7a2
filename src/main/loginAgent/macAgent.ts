import { messageOf } from '@workmosaic/shared';
import type { AgentStatus } from '../../bridge/channels/platform.ts';
import type { NativeAddons } from '../../platform/platform.ts';
import type { AgentResult, LoginAgentSystem } from './backgroundAgent.ts';

/** The add-on over the system's service management, which supervises the agent. */
interface AgentService {
  /** False before macOS 13. */
  isSupported(): boolean;
  registerAgent(): Promise<Partial<AgentResult>>;
  unregisterAgent(): Promise<Partial<AgentResult>>;
  status(): Promise<AgentStatus>;
  openLoginItems(): boolean;
}

/** Null when this build has no add-on. */
export function createMacAgent(addons: Pick<NativeAddons, 'load'>): LoginAgentSystem | null {
  const service = loadService(addons);
  if (service === null) return null;
  const resultOf = ({ ok = false, error = '' }: Partial<AgentResult>) => ({ ok, error });
  return {
    isSupported: () => service.isSupported(),
    // Registering again does no harm and mends an update that lost the registration.
    register: async () => resultOf(await service.registerAgent()),
    unregister: async () => resultOf(await service.unregisterAgent()),
    status: async () => service.status(),
    openSettings: async () => service.openLoginItems(),
  };
}

function loadService(addons: Pick<NativeAddons, 'load'>): AgentService | null {
  try {
    return addons.load('agent-service') as AgentService | null;
  } catch (error) {
    console.error('[AGENT] Failed to load native agent-service addon:', messageOf(error));
    return null;
  }
}
