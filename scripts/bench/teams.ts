import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { serialize } from 'node:v8';
import {
  type DayRange,
  dayKeysBetween,
  LOCAL_BACKEND_ANON_KEY,
  ONE_MINUTE_MS,
  type Outcome,
} from '@workmosaic/shared';
import type { DayBundle, RangePlace, TeamRange } from '../../src/bridge/channels/teams.ts';
import { createFileKeyEncryption } from '../../src/platform/workbench/secrets.ts';
import { sqliteEngine } from '../../src/storage/index.ts';
import { buildDayBundle } from '../../src/teams/bundle/blockBundle.ts';
import { canonicalSerialize } from '../../src/teams/bundle/fitToBudget.ts';
import { generateKeypair, ready, seal } from '../../src/teams/keys/crypto.ts';
import { createKeyStores } from '../../src/teams/keys/keyStore.ts';
import { ingestBundles } from '../../src/teams/reader/ingestBundles.ts';
import { createIngestLoop } from '../../src/teams/reader/ingestLoop.ts';
import { readTeamRange } from '../../src/teams/store/teamRange.ts';
import { migrateTeamStore, TEAM_STATEMENTS } from '../../src/teams/store/teamSchema.ts';
import { TeamStore } from '../../src/teams/store/teamStore.ts';
import { createTeamClient, type RelayRow } from '../../src/teams/teamClient.ts';
import { aRow, NINE_MS } from '../../src/teams/testing/rows.ts';
import { systemClock } from '../../src/utils/timers.ts';
import { atMost, type BenchRow, below, figure, median } from '../tools/benchFigures.ts';

const MEMBERS = Array.from({ length: 100 }, (_, index) => `member-${String(index).padStart(3, '0')}`);
/** What a full working day comes to. */
const BLOCKS_A_DAY = 80;
const TEAM_ID = '0b0e8f0c-6a49-4c53-9d0e-1f6f3a7c2b11';
const RUNS = 3;
const Sqlite = sqliteEngine()!;

function rowsOf(count: number, localDate: string) {
  const firstMinute = (Date.parse(`${localDate}T09:00Z`) - NINE_MS) / ONE_MINUTE_MS;
  return Array.from({ length: count }, (_, index) =>
    aRow(firstMinute + index * 2, 110, {
      id: `81f7169f-08bd-4801-9290-${String(index).padStart(12, '0')}`,
      title: `Quarterly planning, part ${index % 9}`,
      description: 'Drafting the plan for the next quarter',
      surfaces: ['docs.example.com', 'app:Code'],
      activity: [
        { url: `https://docs.example.com/plans/${index}`, title: 'Quarterly plan', seconds: 80 },
        { app: 'Code', title: 'plan.ts — webapp', seconds: 30 },
      ],
    }),
  );
}

const bundleOf = (rows: ReturnType<typeof rowsOf>, localDate: string) =>
  buildDayBundle({ rows, displayName: 'Ada', localDate, tz: 'UTC', resolveActivity: (row) => row.activity });

async function inFolder<Answer>(work: (folder: string) => Promise<Answer>): Promise<Answer> {
  const folder = mkdtempSync(join(tmpdir(), 'wm-bench-'));
  return work(folder).finally(() => rmSync(folder, { recursive: true }));
}

async function durationOf(work: () => unknown): Promise<number> {
  const startMs = performance.now();
  await work();
  return performance.now() - startMs;
}

export async function benchSealing(): Promise<BenchRow[]> {
  const { publicKey } = await generateKeypair();
  const rows = rowsOf(500, '2026-03-10');
  const times: number[] = [];
  for (let run = 0; run < 21; run++) {
    times.push(await durationOf(() => seal(canonicalSerialize(bundleOf(rows, '2026-03-10')), publicKey)));
  }
  return [below('Build and seal a day of 500 rows', median(times), 'ms', 20)];
}

/** Opens, parses and inserts, and checks nothing. */
async function bareIngest(folder: string, page: RelayRow[], publicKey: string, privateKey: Uint8Array) {
  const sodium = await ready();
  const db = new Sqlite(join(folder, 'bare.sqlite'));
  db.pragma('journal_mode = WAL');
  migrateTeamStore(db);
  const insert = db.prepare(TEAM_STATEMENTS.insertBlock);
  const insertDay = db.transaction((row: RelayRow, { blocks, display_name, tz }: DayBundle) => {
    for (const block of blocks) {
      const { id, title, start_ms, end_ms, active_minutes, active_seconds, description } = block;
      const fields = [
        id,
        display_name,
        tz,
        title,
        start_ms,
        end_ms,
        active_minutes,
        active_seconds,
        description,
      ];
      const lists = [JSON.stringify(block.surfaces), JSON.stringify(block.activity)];
      insert.run(TEAM_ID, row.member_user_id, row.local_date, fields, lists, row.staged_at, null, null, null);
    }
  });
  for (const row of page) {
    const box = Buffer.from(row.ciphertext, 'base64');
    const opened = sodium.crypto_box_seal_open(box, Buffer.from(publicKey, 'base64'), privateKey);
    insertDay(row, JSON.parse(Buffer.from(opened).toString()));
  }
  db.close();
}

/** The longest time for which everything else that this process does has to wait. */
async function longestHoldMs(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await work();
  // The last hold is noted only once the event loop has turned again.
  await pause(10);
  delays.disable();
  return delays.max / 1e6;
}

/** A whole pass over HTTP, with the relay in another process: reading its answer holds this one too. */
async function ingestHoldMs(
  userDataDir: string,
  page: RelayRow[],
  publicKey: string,
  privateKey: Uint8Array,
) {
  const relay = fork(join(import.meta.dirname, '..', 'tools', 'answeringServer.ts'));
  relay.send({
    '/rest/v1/rpc/get_my_teams': { owned_teams: [{ team_id: TEAM_ID, public_key: publicKey }] },
    '/rest/v1/rpc/fetch_team_bundles': page,
  });
  [process.env.SUPABASE_URL] = await once(relay, 'message');
  process.env.SUPABASE_ANON_KEY = LOCAL_BACKEND_ANON_KEY;
  const keyStores = createKeyStores(userDataDir, createFileKeyEncryption(join(userDataDir, 'secrets.key')));
  keyStores.keyStore.save(TEAM_ID, privateKey);
  const teamClient = createTeamClient({
    authManager: { ensureValidToken: async () => true, getSession: () => ({ access_token: 'any' }) },
  });
  await teamClient.getMyTeams();
  const loop = createIngestLoop({
    ...keyStores,
    userDataDir,
    teamClient,
    clock: systemClock,
    disconnectAiClient: () => undefined,
    userId: 'owner',
    getOrganizationName: () => '',
    log: (code) => console.error(`The ingest logged ${code}`),
  });
  const holdMs = await longestHoldMs(() => loop.tick());
  loop.stop();
  relay.kill();
  return holdMs;
}

export async function benchIngest(): Promise<BenchRow[]> {
  const { publicKey, privateKey } = await generateKeypair();
  const page: RelayRow[] = [];
  for (const local_date of dayKeysBetween('2026-03-04', '2026-03-10')) {
    const ciphertext = await seal(
      JSON.stringify(bundleOf(rowsOf(BLOCKS_A_DAY, local_date), local_date)),
      publicKey,
    );
    for (const member_user_id of MEMBERS) {
      page.push({
        member_user_id,
        local_date,
        ciphertext,
        staged_at: new Date(NINE_MS + page.length).toISOString(),
      });
    }
  }
  async function ingest(userDataDir: string): Promise<void> {
    const store = new TeamStore({ userDataDir, fileName: 'team.sqlite' });
    await ingestBundles({
      client: { fetchBundles: async () => ({ success: true, data: page }) },
      team: { team_id: TEAM_ID, public_key: publicKey },
      privateKey,
      store,
      isOver: () => false,
      log: (code) => console.error(`The ingest logged ${code}`),
    });
    store.close();
  }
  const [bare, ours]: number[][] = [[], []];
  for (let run = 0; run < RUNS; run++) {
    bare.push(await inFolder((folder) => durationOf(() => bareIngest(folder, page, publicKey, privateKey))));
    ours.push(await inFolder((folder) => durationOf(() => ingest(folder))));
  }
  const holdMs = await inFolder((folder) => ingestHoldMs(folder, page, publicKey, privateKey));
  return [
    figure('Ingest 7 days of 100 members', median(ours), 'ms'),
    atMost('That, against the bare opening and inserting', median(ours) / median(bare), 'times', 1.5),
    below('Its longest hold-up of everything else', holdMs, 'ms', 50),
  ];
}

/** Reads a range part by part, as a page does. `serialize` copies each answer, as the desktop shell does. */
async function sendInParts(file: string, range: DayRange): Promise<void> {
  let from: RangePlace | null | undefined = null;
  while (from !== undefined) {
    const part: Outcome<TeamRange> = await readTeamRange(file, { ...range, from }, NINE_MS);
    serialize(part);
    from = part.success ? part.next : undefined;
    await nextTurn();
  }
}

export function benchRange(): Promise<BenchRow[]> {
  return inFolder(async (userDataDir) => {
    const march = { fromDate: '2026-03-01', toDate: '2026-03-31' };
    const store = new TeamStore({ userDataDir, fileName: 'team.sqlite' });
    const { blocks } = bundleOf(rowsOf(BLOCKS_A_DAY / 2, march.fromDate), march.fromDate);
    store.replaceRoster(MEMBERS.map((user_id) => ({ user_id })));
    for (const localDate of dayKeysBetween(march.fromDate, march.toDate)) {
      for (const memberUserId of MEMBERS) {
        store.replaceDay({
          teamId: TEAM_ID,
          memberUserId,
          memberName: 'Ada',
          localDate,
          stagedAt: '',
          tz: 'UTC',
          blocks,
        });
      }
    }
    store.close();
    const file = join(userDataDir, 'team.sqlite');
    const db = new Sqlite(file, { readonly: true });
    const query = db.prepare(
      'SELECT * FROM team_blocks WHERE local_date BETWEEN ? AND ? ORDER BY member_user_id, local_date, start_ms',
    );
    const read = () => readTeamRange(file, march, NINE_MS);
    const send = () => sendInParts(file, march);
    const [bare, ours, holds, sendHolds]: number[][] = [[], [], [], []];
    for (let run = 0; run < RUNS; run++) {
      bare.push(await durationOf(() => query.all(march.fromDate, march.toDate)));
      holds.push(await longestHoldMs(async () => void ours.push(await durationOf(read))));
      sendHolds.push(await longestHoldMs(send));
    }
    db.close();
    return [
      figure('Read 31 days of 100 members, 124,000 blocks', median(ours), 'ms'),
      atMost('That, against the bare query', median(ours) / median(bare), 'times', 1.5),
      // The least of several runs, because other programs can only make a hold-up longer.
      below('Its longest hold-up of everything else', Math.min(...holds), 'ms', 50),
      below('The same when a page gets them part by part', Math.min(...sendHolds), 'ms', 50),
    ];
  });
}
