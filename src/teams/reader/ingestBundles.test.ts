import { expect, it } from 'vitest';
import { generateKeypair, seal } from '../keys/crypto.ts';
import type { RelayRow } from '../teamClient.ts';
import { NINE_MS } from '../testing/rows.ts';
import { ingestBundles, MAX_PAGES, PAGE_LIMIT } from './ingestBundles.ts';

const { publicKey, privateKey } = await generateKeypair();
const sound = await seal(
  JSON.stringify({ schema_version: 1, local_date: '2026-03-10', blocks: [] }),
  publicKey,
);
const stamp = (second: number) => new Date(NINE_MS + second * 1000).toISOString().replace('Z', '123+00:00');
const aRelayRow = (second: number, ciphertext = sound): RelayRow => ({
  member_user_id: `member ${second}`,
  local_date: '2026-03-10',
  ciphertext,
  staged_at: stamp(second),
});

async function ingest(pageOf: (index: number) => RelayRow[], { refused = '', watermark = '' } = {}) {
  const seen = {
    asked: [] as unknown[],
    written: [] as string[],
    unread: [] as string[],
    logged: [] as string[],
    watermark,
  };
  const isFresh = await ingestBundles({
    client: {
      fetchBundles: async (_team, since) => ({ success: true, data: pageOf(seen.asked.push(since) - 1) }),
    },
    team: { team_id: 'a', public_key: publicKey },
    privateKey,
    store: {
      getWatermark: () => watermark,
      setWatermark(mark) {
        seen.watermark = mark;
        return { success: true };
      },
      replaceDay({ memberUserId }) {
        if (memberUserId === refused) return { success: false, error: 'disk full' };
        seen.written.push(memberUserId);
        return { success: true };
      },
      noteUnreadDay({ memberUserId }) {
        seen.unread.push(memberUserId);
        return { success: true };
      },
    },
    isOver: () => false,
    log: (code, count) => seen.logged.push(`${code} ${count ?? ''}`.trim()),
  });
  return { isFresh, ...seen };
}

it('passes a row that will never open, and stops ahead of one that the store did not take', async () => {
  const rows = [
    aRelayRow(1),
    aRelayRow(2, 'broken'),
    aRelayRow(3),
    aRelayRow(4, 'broken'),
    aRelayRow(5),
    aRelayRow(6),
  ];
  expect(await ingest(() => rows, { refused: 'member 5' })).toEqual({
    isFresh: false,
    asked: [null],
    written: ['member 1', 'member 3'],
    unread: ['member 2', 'member 4'],
    logged: ['replace_failed', 'bundles_skipped 2'],
    watermark: stamp(4),
  });
});

const fullPage = (page: number) =>
  Array.from({ length: PAGE_LIMIT }, (_, row) => ({ ...aRelayRow(page * PAGE_LIMIT + row), local_date: '' }));

it('looks a minute back on the first page only', async () => {
  expect(await ingest((page) => fullPage(page).slice(page), { watermark: stamp(0) })).toMatchObject({
    isFresh: true,
    asked: ['2026-03-10T08:59:00.000Z', stamp(PAGE_LIMIT - 1)],
  });
});

it('is not fresh while a relay has no end', async () => {
  expect(await ingest(fullPage)).toMatchObject({
    isFresh: false,
    watermark: stamp(MAX_PAGES * PAGE_LIMIT - 1),
  });
});
