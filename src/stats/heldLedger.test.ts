import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { type Span, SpanStore } from './spanStore.ts';

let isHeld = false;

vi.mock('node:fs', async (original) => {
  const actual = await original<typeof fs>();
  const openSync: typeof fs.openSync = (...args) => {
    if (isHeld) throw Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' });
    return actual.openSync(...args);
  };
  return { ...actual, openSync };
});

it('knows a visit and its task also while something else looks at the lines that were just written', async () => {
  const folder = fs.mkdtempSync(join(tmpdir(), 'held-'));
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true }));
  const store = new SpanStore({ userDataDir: folder });
  const known = () => store.readAll().map(({ span_id }) => [span_id, store.readAttributions().get(span_id)]);
  const expected: string[][] = [];
  for (const span_id of ['first', 'second', 'third']) {
    await store.append({ span_id, first_opened_at: 1, last_active_at: 2 } as Span);
    await store.appendAttributions([{ span_id, session_id: `of ${span_id}` }]);
    expected.push([span_id, `of ${span_id}`]);
    isHeld = span_id === 'second';
    expect(known()).toEqual(expected);
  }
});
