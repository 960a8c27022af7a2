import { writeSync } from 'node:fs';
import { BlockStore } from '../blockStore.ts';
import { type Span, SpanStore } from '../spanStore.ts';
import { TaskEventStore } from '../taskEventStore.ts';

/**
 * A process for tests to kill: once told to go, it writes to every store without end and says, line by line, what
 * a store has reported as written.
 */
const WRITER = { userId: 'ann', tailRows: 12, spansAtOnce: 3 } as const;

const [userDataDir, run] = process.argv.slice(2);
const say = (kind: string, id: string | number) => writeSync(1, `${kind} ${id}\n`);

process.stdin.once('data', () => void writeOn());

async function writeOn(): Promise<void> {
  const tasks = new TaskEventStore({ userDataDir });
  const blocks = new BlockStore({ userDataDir });
  const spans = new SpanStore({ userDataDir });
  blocks.ensureUser(WRITER.userId);
  tasks.seedWatermark(WRITER.userId, 0);
  // The log is folded in every few steps, so that many a kill falls into that.
  tasks.withHandle((db) => db.pragma('wal_autocheckpoint = 50'));
  const firstStep = (tasks.getWatermark(WRITER.userId) ?? 0) + 1;
  for (let step = firstStep; ; step++) {
    const id = `${run}-${step}`;
    const occurred_at = new Date(step * 1000).toISOString();
    const aRow = (rowId: string) => ({ id: rowId, occurred_at, title: id, source: 'inferred' });
    const synced = tasks.syncTimeline({
      userId: WRITER.userId,
      freezeRows: [aRow(id)],
      tailRows: Array.from({ length: WRITER.tailRows }, (_, index) => aRow(`${id}-tail-${index}`)),
      watermarkMs: step,
    });
    if (synced.success) say('frozen', id);
    if (synced.success && synced.watermarkAdvanced) say('watermark', step);
    const block = { id, occurred_at, local_date: '2026-03-10', source: 'text' };
    if (blocks.insertBlock(block).success) say('block', id);
    const visits = Array.from({ length: WRITER.spansAtOnce }, (_, index) => `${id}-${index}`);
    await Promise.all(
      visits.map((span_id) => spans.append({ span_id, surface_text: 'x'.repeat(500) } as Span)),
    );
    for (const span_id of visits) say('span', span_id);
    await spans.appendAttributions(visits.map((span_id) => ({ span_id, session_id: id })));
    for (const span_id of visits) say('attribution', span_id);
  }
}
