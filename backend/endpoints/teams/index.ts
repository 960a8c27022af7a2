import type { Backend } from '../../backend.ts';
import { aiKeyEndpoint } from './aiKey.ts';
import { managerEndpoints } from './managers.ts';
import { memberEndpoints } from './members.ts';
import { myTeamsEndpoint } from './myTeams.ts';
import { relayEndpoints } from './relay.ts';
import { reportSendEndpoint } from './reportSends.ts';
import { reportEndpoints } from './reports.ts';
import { createTeamTables } from './tables.ts';
import { teamEndpoints } from './teams.ts';

const PARTS = [
  teamEndpoints,
  myTeamsEndpoint,
  memberEndpoints,
  managerEndpoints,
  relayEndpoints,
  reportEndpoints,
  reportSendEndpoint,
  aiKeyEndpoint,
];

/** Teams: who belongs to one and in which role, the relay of sealed days, and client reports. */
export function teamsEndpoints(backend: Backend): void {
  const tables = createTeamTables(backend);
  for (const addEndpoints of PARTS) addEndpoints(backend, tables);
}
