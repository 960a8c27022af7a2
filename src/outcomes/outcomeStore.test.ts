import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { OUTCOME_STORE_FILE } from './outcomeRecord.ts';
import { type NewOutcome, OutcomeStore } from './outcomeStore.ts';
import { aGitHome } from './testing/gitHome.ts';

const DAY = '2026-03-10';
const push: NewOutcome = {
  user_id: 'ada',
  repo: 'github/a/b',
  ref: 'main',
  head: 'c',
  pushed_at: 9,
  local_date: DAY,
};

function aStore() {
  const { home } = aGitHome();
  const store = new OutcomeStore({ userDataDir: home });
  onTestFinished(() => store.close());
  return { store, file: join(home, OUTCOME_STORE_FILE) };
}

it('keeps the facts of a push as first written, and its measurement until a pass has another', () => {
  const { store } = aStore();
  const measured = { observed_coding_seconds: 60, unjudged_seconds: 5, bracket: { from: 1, to: 9 } };
  const empty = { observed_coding_seconds: null, unjudged_seconds: 0, bracket: { from: 8, to: 9 } };
  store.upsert({ ...push, ...measured });
  store.upsert({ ...push, pushed_at: 10, local_date: '2026-03-11' });
  expect(store.selectRange('ada', DAY, DAY)).toMatchObject([{ ...push, ...measured, commits: [] }]);
  store.upsert({ ...push, ...empty });
  expect(store.selectSince('ada', 8)).toMatchObject([empty]);
});

it('keeps accounts apart, in a file that only its owner reads', () => {
  const { store, file } = aStore();
  store.upsertMany([push, { ...push, user_id: undefined, pushed_at: 20 }]);
  expect(store.selectRange(null, DAY, DAY)).toMatchObject([{ user_id: '' }]);
  expect(['ada', 'grace'].map((user) => store.latestPushedAt(user, push.repo))).toEqual([9, 0]);
  expect(isPrivate(file)).toBe(true);
});

it('refuses a bad record without losing the others, and everything once it is closed', () => {
  const { store } = aStore();
  const bad = [0, -1, Number.NaN].map((seconds) => ({ ...push, observed_coding_seconds: seconds }));
  expect(store.upsertMany([...bad, { ...push, head: null as never }, push])).toEqual({
    written: 1,
    failed: 4,
  });
  store.close();
  expect(store.upsert(push)).toEqual({ success: false, error: 'degraded' });
  expect(store.selectSince('ada', 0)).toEqual([]);
});
