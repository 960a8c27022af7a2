import { join } from 'node:path';
import type { EndpointModule } from '../../backend/backend.ts';
import { finishedDaysEndpoints } from '../../backend/endpoints/finishedDays.ts';
import { endpointModules } from '../../backend/endpoints/index.ts';
import { inferTaskEndpoints } from '../../backend/endpoints/inferTask.ts';
import { ModelWording } from '../../backend/modelWording.ts';
import { type RunningBackend, startBackend } from '../../backend/server.ts';
import type { RecordedDay } from './recordedDay.ts';

/** The local backend in the day's own time, with the names and the wording that the day asks for. */
export function startDayBackend(
  { labels, model }: Pick<RecordedDay, 'labels' | 'model'>,
  folder: string,
  now: () => number,
  { before = [] }: { before?: EndpointModule[] } = {},
): Promise<RunningBackend> {
  const wording = model === undefined ? undefined : new ModelWording(model);
  const modules = endpointModules.map((module): EndpointModule => {
    if (module === inferTaskEndpoints) return (backend) => inferTaskEndpoints(backend, labels, wording);
    if (module === finishedDaysEndpoints) return (backend) => finishedDaysEndpoints(backend, wording);
    return module;
  });
  return startBackend({
    port: 0,
    dataFolder: join(folder, 'backend'),
    now,
    modules: [...before, ...modules],
  });
}
