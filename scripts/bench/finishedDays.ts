import { appendFileSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_DAY_MS, ONE_HOUR_MS } from '@workmosaic/shared';
import { DoneRunner, registerTaskExportHandlers } from '../../src/done/index.ts';
import { createFakePlatform } from '../../src/platform/fake/createFakePlatform.ts';
import { SpanStore, TaskEventStore } from '../../src/stats/index.ts';
import { Sendable } from '../../src/taskInference/index.ts';
import { below, figure, median, watchHoldUps } from '../tools/benchFigures.ts';

const TODAY_MS = Date.parse('2026-03-31T00:00:00Z');
const LEDGER_BYTES = 50 * 1024 * 1024;
const APPS = ['Slack', 'Claude', 'Code', 'Obsidian', 'Chrome', 'Chrome'];
const dayOf = (instantMs: number) => new Date(instantMs).toISOString().slice(0, 10);

async function withStore<Rows>(run: (store: TaskEventStore, userDataDir: string) => Promise<Rows>) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'bench-outcomes-'));
  const store = new TaskEventStore({ userDataDir });
  try {
    return await run(store, userDataDir);
  } finally {
    store.close();
    rmSync(userDataDir, { recursive: true });
  }
}

/** A hundred heavy days: 1,000 visits and 1,500 lines each, in 40 threads. */
function writeLedgers(spanStore: SpanStore, deltasPath: string): void {
  const [days, visits] = [100, 1000];
  const filled = (record: object, field: string, perDay: number) => {
    const room = LEDGER_BYTES / days / perDay - JSON.stringify(record).length;
    return `${JSON.stringify({ ...record, [field]: 'some words '.repeat(Math.ceil(room / 11)) })}\n`;
  };
  for (let day = -days; day < 0; day++) {
    const lines = { spans: '', threads: '', deltas: '' };
    for (let visit = 0; visit < visits; visit++) {
      const startMs = TODAY_MS + day * ONE_DAY_MS + 8 * ONE_HOUR_MS + visit * 36_000;
      const app = APPS[visit % APPS.length];
      const isWeb = app === 'Chrome';
      const place = {
        user_id: 'ada',
        local_date: dayOf(startMs),
        app,
        surface_type: isWeb ? 'web' : 'app',
        surface_identity: isWeb ? `https://docs.example.com/${visit % 50}` : `app:${app}`,
        tab_id: isWeb ? visit % 7 : null,
      };
      const span_id = `${day}:${visit}`;
      const times = { first_opened_at: startMs, last_active_at: startMs + 35_000, active_seconds: 35 };
      lines.spans += filled(
        { span_id, ...place, ...times, surface_title: `Page ${visit}` },
        'surface_text',
        visits,
      );
      lines.threads += `${JSON.stringify({ span_id, session_id: `${day}:${visit % 40}` })}\n`;
      for (const author of visit % 2 ? ['user'] : ['user', null]) {
        const row = { ts: startMs + 20_000, ...place, read: isWeb ? 'web' : 'ax', kind: 'delta', author };
        lines.deltas += filled(row, 'text', visits * 1.5);
      }
    }
    appendFileSync(spanStore.filePath, lines.spans);
    appendFileSync(spanStore.attrFilePath, lines.threads);
    appendFileSync(deltasPath, lines.deltas);
  }
}

export const donePass = () =>
  withStore(async (store, userDataDir) => {
    const spanStore = new SpanStore({ userDataDir });
    const deltasPath = join(userDataDir, 'task-deltas.jsonl');
    writeLedgers(spanStore, deltasPath);
    store.seedWatermark('ada', TODAY_MS);
    const answer = {
      entries: [{ kind: 'done', title: 'Done', evidence: ['L1-L20'] }],
      model: null,
      prompt_version: null,
    };
    const runner = new DoneRunner({
      store,
      spanStore,
      deltasPath,
      outcomesPath: '',
      capturePushes: () => undefined,
      retryLater: () => undefined,
      onListed: () => undefined,
      // As over a network, the answer comes in a later turn.
      client: { invoke: () => new Promise((reply) => setImmediate(reply, answer)), resetDailyCounter() {} },
      settings: () => ({ timezone: 'Europe/Berlin' }),
      sendable: new Sendable(() => ({ read_app_text_content: true }), 'darwin'),
      selfNames: () => ['Ada'],
      currentUserId: () => 'ada',
      liveSpans: () => [],
      logger: { log() {} },
      now: () => TODAY_MS,
    });
    const [watch, startMs] = [watchHoldUps(), performance.now()];
    await runner.run('ada');
    const tookMs = performance.now() - startMs;
    const megabytes = Math.min(statSync(deltasPath).size, statSync(spanStore.filePath).size) / 1024 / 1024;
    return [
      below('Longest hold-up by a done pass over seven days', await watch.end(), 'ms', 50),
      figure('  its time, both ledgers unread', tookMs, 'ms'),
      figure('  the smaller ledger', megabytes, 'MB'),
      figure('  entries written', store.selectDoneEntriesRange('ada', '2026', '2027').length, 'entries'),
    ];
  });

export const monthExport = () =>
  withStore(async (store, userData) => {
    const activity = [200, 30].map((seconds) => ({
      url: `https://docs.example.com/${seconds}`,
      title: 'Plan',
      seconds,
    }));
    store.withHandle((db) =>
      db.transaction(() => {
        for (let index = 0; index < 31 * 500; index++) {
          const startMs = TODAY_MS - Math.floor(index / 500) * ONE_DAY_MS + (index % 500) * 120_000;
          const [start, end] = [startMs, startMs + 115_000].map((ms) => new Date(ms).toISOString());
          const when = {
            occurred_at: start,
            inference_window: `[${start},${end})`,
            local_date: dayOf(startMs),
          };
          const what = {
            title: `Task ${index % 37}`,
            evidence: 'Drafting the plan',
            surfaces: ['docs.example.com'],
          };
          const active_seconds = index % 5 < 2 ? 40 : 110;
          store.insert({
            id: `${index}`,
            user_id: 'ada',
            source: 'inferred',
            active_seconds,
            ...when,
            ...what,
          });
          store.setBlockDescription({ id: `${index}`, description: '', activity });
        }
      })(),
    );
    const { platform, ask } = createFakePlatform({ userData });
    registerTaskExportHandlers(platform.channels, {
      platform,
      now: () => TODAY_MS,
      services: {
        taskEventStore: store,
        authManager: { getSession: () => ({ user: { id: 'ada' } }) },
        settingsManager: { getSettings: () => ({ timezone: 'Europe/Berlin' }) },
      },
      getSpanStore: () => null,
      getLiveBlock: () => null,
      getOpenVisit: () => null,
      getUnnamedVisit: () => null,
      dayOfWork: () => undefined,
      getMainWindow: () => null,
    });
    const times: number[] = [];
    for (let run = 0; run < 5; run++) {
      const startMs = performance.now();
      const answer = await ask('taskExport:range', {
        fromDate: '2026-03-01',
        toDate: '2026-03-31',
        mode: 'copy',
      });
      times.push(performance.now() - startMs);
      if ((answer as { blocks?: number }).blocks !== 31 * 500) throw new Error(JSON.stringify(answer));
    }
    return [
      below('Export of 31 days of 500 rows, from the store', median(times), 'ms', 150),
      figure('  the first of a process', times[0], 'ms'),
    ];
  });
