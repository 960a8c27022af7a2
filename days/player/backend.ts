import { join } from 'node:path';
import type { EndpointModule } from '../../backend/backend.ts';
import { endpointModules } from '../../backend/endpoints/index.ts';
import { inferTaskEndpoints } from '../../backend/endpoints/inferTask.ts';
import { type RunningBackend, startBackend } from '../../backend/server.ts';
import type { RecordedDay } from './recordedDay.ts';

/** The local backend in the day's own time, with the names that the day asks for. */
export function startDayBackend(
  { labels }: RecordedDay,
  folder: string,
  now: () => number,
  { port = 0, before = [] }: { port?: number; before?: EndpointModule[] } = {},
): Promise<RunningBackend> {
  const modules = endpointModules.map((module) =>
    module === inferTaskEndpoints
      ? (backend: Parameters<typeof module>[0]) => inferTaskEndpoints(backend, labels)
      : module,
  );
  return startBackend({
    port,
    dataFolder: join(folder, 'backend'),
    now,
    modules: [...before, ...modules],
  });
}
