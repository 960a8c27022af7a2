import type { ChannelRegistry } from '../../platform/platform.ts';
import { features } from '../features/index.ts';
import type { IpcDeps } from '../ipcDeps.ts';

/** Registers every request channel, once, while the process loads: before any window or service exists. */
export function registerAllIpcHandlers(registry: ChannelRegistry, ipcDeps: IpcDeps): void {
  for (const register of features.flatMap(({ channels }) => channels ?? [])) register(registry, ipcDeps);
}
