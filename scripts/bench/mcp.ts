import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { shiftDateKey } from '@workmosaic/shared';
import {
  BUNDLE_FOLDER,
  bridgeProgram,
  DEVELOPMENT_BRIDGE_FOLDER,
  McpHost,
  mcpEndpoint,
  SERVER_BUNDLE,
} from '../../src/mcp/index.ts';
import { writeHistory } from '../../src/mcp/testing/history.ts';
import type { UtilityHost } from '../../src/platform/platform.ts';
import { createUtilityHost } from '../../src/platform/workbench/utility.ts';
import { getDesktopRoot } from '../../src/utils/paths.ts';
import { systemTimers } from '../../src/utils/timers.ts';
import { atMost, type BenchRow, below, figure, median } from '../tools/benchFigures.ts';

const DAYS = 400;
const ROWS_A_DAY = 250;
const LAST_DAY = '2026-03-11';
const RUNS = 7;

const BARE_SERVER = `
  import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
  import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
  const server = new McpServer({ name: 'bare', version: '1' });
  server.registerTool('overview', {}, () => ({ content: [] }));
  await server.connect(new StdioServerTransport());`;

function longHistory(): string {
  const { userDataDir, db, block, done, close } = writeHistory(mkdtempSync(join(tmpdir(), 'wm-bench-')));
  db.transaction(() => {
    for (let at = 0; at < DAYS * ROWS_A_DAY; at++) {
      const day = shiftDateKey(LAST_DAY, Math.floor(at / ROWS_A_DAY) + 1 - DAYS);
      const time = new Date((8 * 60 + (at % ROWS_A_DAY) * 2) * 60_000).toISOString().slice(11, 16);
      const topic = `topic ${Math.floor(at / 40) % 500}.`;
      block(`${day} ${time}`, 2, `Work on ${topic}`, {
        description: `Went through the open questions of ${topic}`,
        evidence: 'Reading and answering the comments on a plan for the next release',
        activity: [
          { url: `https://docs.example.com/d/${at % 900}`, title: `Plan of ${topic}`, seconds: 80 },
          { app: 'Slack', title: `channel-${at % 12}`, seconds: 40 },
        ],
        ticket: at % 10 === 0 && `ENG-${at % 300}`,
      });
      if (at % 50 === 0) done(day, `Finished ${topic}`);
    }
  })();
  close();
  return userDataDir;
}

async function msOf(run: () => Promise<unknown>): Promise<number> {
  const startMs = performance.now();
  await run();
  return performance.now() - startMs;
}

async function medianOf(measure: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  while (times.length < RUNS) times.push(await measure());
  return median(times);
}

export async function benchServer(): Promise<BenchRow[]> {
  const [userDataDir, root, os] = [longHistory(), getDesktopRoot(), process.platform];
  const real = createUtilityHost(() => undefined);
  let processes = 0;
  const utility: UtilityHost = {
    os,
    fork(...call) {
      const child = real.fork(...call);
      processes++;
      child.onExit(() => processes--);
      return child;
    },
  };
  const serverBundle = join(root, BUNDLE_FOLDER, SERVER_BUNDLE);
  const host = new McpHost({ userDataDir, serverBundle, utility, timers: systemTimers });
  host.start();
  const ours = {
    command: join(root, DEVELOPMENT_BRIDGE_FOLDER, bridgeProgram(os)),
    args: [mcpEndpoint(userDataDir, 'personal', os)],
  };
  const bare = { command: process.execPath, args: ['--input-type=module', '--eval', BARE_SERVER], cwd: root };

  const client = new Client({ name: 'bench', version: '1' });
  const call = (name: string, args: Record<string, string>) =>
    msOf(async () => {
      const { isError, content } = await client.callTool({ name, arguments: args });
      if (isError) throw new Error(JSON.stringify(content));
    });
  const overview = () => call('overview', { to: LAST_DAY });
  async function startOf(entry: typeof ours, andThen: () => Promise<unknown> = () => client.listTools()) {
    const tookMs = await msOf(() => client.connect(new StdioClientTransport(entry)).then(andThen));
    await client.close();
    return tookMs;
  }
  // In turns, so that whatever else the machine does weighs on each alike.
  const starts: number[][] = [];
  while (starts.length < RUNS)
    starts.push([await startOf(bare), await startOf(ours), await startOf(ours, overview)]);
  const [bareMs, listedMs, firstMs] = [0, 1, 2].map((at) => median(starts.map((times) => times[at])));

  await client.connect(new StdioClientTransport(ours));
  const sql =
    "SELECT title, sum(active_seconds) FROM task_events WHERE local_date >= '2026-02-11' GROUP BY 1";
  const rows = [
    figure('The start of a bare server, until it has listed its tools', bareMs, 'ms'),
    below('The same of bridge and server', listedMs, 'ms', bareMs * 1.5),
    below('The same until a first overview, of 100,000 rows', firstMs, 'ms', bareMs * 1.5),
    below("A week's overview", await medianOf(overview), 'ms', 50),
    below(
      'A search through 400 days',
      await medianOf(() => call('search_tasks', { query: 'topic 77.' })),
      'ms',
      150,
    ),
    figure(
      'A search that nearly every block matches',
      await medianOf(() => call('search_tasks', { query: 'plan' })),
      'ms',
    ),
    figure("The first query, which copies the account's rows", await call('query', { sql }), 'ms'),
    below('The same query again, over a month', await medianOf(() => call('query', { sql })), 'ms', 20),
  ];
  await client.close();
  await pause(1000);
  rows.push(atMost('Left running once nobody is connected', processes, 'processes', 0));
  host.stop();
  rmSync(userDataDir, { recursive: true });
  return rows;
}
