import type { EndpointModule } from '../backend.ts';
import { accountEndpoints } from './account.ts';
import { binderDriftEndpoints } from './binderDrift.ts';
import { blockEventsEndpoints } from './blockEvents.ts';
import { classifyAppEndpoints } from './classifyApp.ts';
import { dailyEmailEndpoints } from './dailyEmail.ts';
import { diagnosticsEndpoints } from './diagnostics.ts';
import { extensionEndpoints } from './extensions.ts';
import { finishedDaysEndpoints } from './finishedDays.ts';
import { inferTaskEndpoints } from './inferTask.ts';
import { linkWorkItemsEndpoints } from './linkWorkItems.ts';
import { settingsEndpoints } from './settings.ts';
import { supportEndpoints } from './support.ts';
import { teamsEndpoints } from './teams/index.ts';
import { telemetryEndpoints } from './telemetry.ts';
import { vendorEndpoints } from './vendors.ts';

/** Every subsystem's endpoints: one module each, added here by one line. */
export const endpointModules: EndpointModule[] = [
  // Before `accountEndpoints`, which answers the welcome page: telemetry counts the visits to it.
  telemetryEndpoints,
  accountEndpoints,
  settingsEndpoints,
  inferTaskEndpoints,
  extensionEndpoints,
  blockEventsEndpoints,
  classifyAppEndpoints,
  diagnosticsEndpoints,
  supportEndpoints,
  finishedDaysEndpoints,
  dailyEmailEndpoints,
  binderDriftEndpoints,
  linkWorkItemsEndpoints,
  vendorEndpoints,
  teamsEndpoints,
];
