import { fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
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
import { IngestLoop } from '../../src/teams/reader/ingestLoop.ts';
import { readTeamRange } from '../../src/teams/store/teamRange.ts';
import { TeamStore } from '../../src/teams/store/teamStore.ts';
import { createTeamClient, type RelayRow } from '../../src/teams/teamClient.ts';
import { aRow, NINE_MS } from '../../src/teams/testing/rows.ts';
import { systemClock } from '../../src/utils/timers.ts';
import { atMost, type BenchRow, below, figure, median } from '../tools/benchFigures.ts';

const MEMBERS = Array.from({ length: 100 }, (_, index) => `member-${String(index).padStart(3, '0')}`);
/** What a full working day comes to. */
const BLOCKS_A_DAY = 80;
const TEAM_ID = '0b0e8f0c-6a49-4c53-9d0e-1f6f3a7c2b11';
const WORKDAYS_A_YEAR = 250;
const WORDS =
  'invoice launch roadmap pricing search export customer review budget hiring support release'.split(' ');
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

/** A table with a row for each block and nothing compressed: the least that a store could do. */
function plainStore(file: string) {
  const db = new Sqlite(file);
  db.pragma('journal_mode = WAL');
  db.exec(`CREATE TABLE blocks (
    member TEXT, day TEXT, id TEXT, title TEXT, start_ms INTEGER, end_ms INTEGER, active_minutes INTEGER,
    active_seconds INTEGER, description TEXT, surfaces TEXT, activity TEXT, name TEXT, tz TEXT, staged_at TEXT,
    PRIMARY KEY (member, day, id)
  )`);
  const insert = db.prepare(`INSERT INTO blocks VALUES (${Array(14).fill('?')})`);
  const insertDay = db.transaction(
    (member: string, day: string, { blocks, display_name, tz }: DayBundle, staged: string) => {
      for (const block of blocks) {
        const { id, title, start_ms, end_ms, active_minutes, active_seconds, description } = block;
        const times = [start_ms, end_ms, active_minutes, active_seconds];
        const lists = [JSON.stringify(block.surfaces), JSON.stringify(block.activity)];
        insert.run(member, day, id, title, ...times, description, ...lists, display_name, tz, staged);
      }
    },
  );
  return { db, insertDay };
}

/** Opens, parses and inserts, and checks nothing. */
async function bareIngest(folder: string, page: RelayRow[], publicKey: string, privateKey: Uint8Array) {
  const sodium = await ready();
  const { db, insertDay } = plainStore(join(folder, 'bare.sqlite'));
  for (const row of page) {
    const box = Buffer.from(row.ciphertext, 'base64');
    const opened = sodium.crypto_box_seal_open(box, Buffer.from(publicKey, 'base64'), privateKey);
    insertDay(row.member_user_id, row.local_date, JSON.parse(Buffer.from(opened).toString()), row.staged_at);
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
  await keyStores.keyStore.save(TEAM_ID, privateKey);
  const teamClient = createTeamClient({
    authManager: {
      ensureValidToken: async () => true,
      isSessionDead: () => false,
      getSession: () => ({ access_token: 'any' }),
    },
  });
  await teamClient.getMyTeams();
  const loop = new IngestLoop({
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

/** A day's work as titles, addresses and windows really differ. */
function variedRows(localDate: string) {
  return rowsOf(BLOCKS_A_DAY, localDate).map((row, index) => ({
    ...row,
    id: randomUUID(),
    title: `${row.title} for ${WORDS[(index * 7) % WORDS.length]}`,
    activity: Array.from({ length: 1 + (index % 5) }, (_, item) => {
      const [a, b] = [
        WORDS[(index * 5 + item) % WORDS.length],
        WORDS[(index * 3 + item * 11) % WORDS.length],
      ];
      const title = `${a} and ${b}, ${localDate}`;
      return item % 2 === 0
        ? { url: `https://docs.example.com/d/${randomUUID()}`, title, seconds: 90 - item }
        : { app: 'Code', title, seconds: 90 - item };
    }),
  }));
}

export function benchSize(): Promise<BenchRow[]> {
  return inFolder(async (userDataDir) => {
    const store = new TeamStore({ userDataDir, fileName: 'team.sqlite' });
    const { db, insertDay } = plainStore(join(userDataDir, 'plain.sqlite'));
    const [members, dates] = [MEMBERS.slice(0, 50), dayKeysBetween('2026-03-02', '2026-03-06')];
    for (const localDate of dates) {
      for (const memberUserId of members) {
        const bundle = bundleOf(variedRows(localDate), localDate);
        const common = { teamId: TEAM_ID, memberUserId, memberName: 'Ada', stagedAt: localDate, tz: 'UTC' };
        store.replaceDay({ ...common, localDate, blocks: bundle.blocks });
        // As nearly all days of a year are.
        store.packLooseDay('9999');
        insertDay(memberUserId, localDate, bundle, localDate);
      }
    }
    store.close();
    db.close();
    const yearMb = (name: string) =>
      ((statSync(join(userDataDir, name)).size / dates.length) * WORKDAYS_A_YEAR) / 1e6;
    return [
      figure('A year of 50 members', yearMb('team.sqlite'), 'MB'),
      atMost(
        'That, against a row for each block',
        yearMb('team.sqlite') / yearMb('plain.sqlite'),
        'times',
        0.3,
      ),
    ];
  });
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
    const bundle = bundleOf(rowsOf(BLOCKS_A_DAY / 2, march.fromDate), march.fromDate);
    const { db, insertDay } = plainStore(join(userDataDir, 'plain.sqlite'));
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
          blocks: bundle.blocks,
        });
        insertDay(memberUserId, localDate, bundle, '');
      }
    }
    // The last two weeks aren't packed yet.
    while (store.packLooseDay('2026-03-18'));
    store.close();
    const file = join(userDataDir, 'team.sqlite');
    const query = db.prepare('SELECT * FROM blocks WHERE day BETWEEN ? AND ? ORDER BY member, day, start_ms');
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
