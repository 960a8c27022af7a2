import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { aFolder, anItem, NOW } from './testing/fixtures.ts';
import { createWorkItemStore } from './workItemStore.ts';

function aStore() {
  const store = createWorkItemStore(aFolder(), () => NOW);
  store.writeSnapshot('ada', 'jira', { workspace: 'site', items: [anItem('a')] });
  store.updateConnection('ada', 'jira', { item_count: 1 });
  return { store, pathOf: (name: string) => join(store.dirFor('ada'), name) };
}

it('keeps private files in their stated form', () => {
  const { store, pathOf } = aStore();
  store.updateConnection('ada', 'linear', {});
  store.updateConnection('ada', 'jira', { last_error: null });
  expect(readFileSync(pathOf('jira.json'), 'utf8')).toBe(
    JSON.stringify({ schema: 1, source: 'jira', workspace: 'site', synced_at: NOW, items: [anItem('a')] }),
  );
  expect(store.readConnections('ada')).toEqual([
    { source: 'jira', item_count: 1, last_error: null },
    { source: 'linear' },
  ]);
  expect([store.listItems('ada'), store.listItems('grace')]).toEqual([
    [{ ...anItem('a'), source: 'jira' }],
    [],
  ]);
  expect(['.', 'jira.json'].map(pathOf).every(isPrivate)).toBe(true);
});

it.each([
  '{"sche',
  'null',
  '{"schema":2,"items":[],"connections":[{"source":"jira"}]}',
  '{"schema":1,"items":{},"connections":[null,{"source":"../x"}]}',
])('reads %s as nothing', (text) => {
  const { store, pathOf } = aStore();
  for (const name of ['jira.json', 'connections.json']) writeFileSync(pathOf(name), text);
  expect([store.readSnapshot('ada', 'jira'), store.readConnections('ada')]).toEqual([null, []]);
});

it.each(['jira.json', 'connections.json'])('tells no empty list of items while %s can’t be read', (name) => {
  const { store, pathOf } = aStore();
  rmSync(pathOf(name));
  // A folder in its place can't be read, like a file that something else holds.
  mkdirSync(pathOf(name));
  expect(() => store.listItems('ada')).toThrow(name);
});

it('answers false for a write that fails, and leaves nothing of it', () => {
  const { store, pathOf } = aStore();
  mkdirSync(join(pathOf('linear.json'), 'in the way'), { recursive: true });
  expect(store.writeSnapshot('ada', 'linear', { workspace: null, items: [] })).toBe(false);
  expect(readdirSync(pathOf('.')).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});

it('lets no name lead out of its folder', () => {
  const { store } = aStore();
  expect(store.dirFor('../a/b')).toBe(join(store.dirFor('ada'), '..', '.._a_b'));
  for (const id of ['', '.', '..']) expect(() => store.dirFor(id)).toThrow('no_user_id');
  for (const name of ['../jira', 'Jira', 'connections']) {
    expect(() => store.removeSnapshot('ada', name)).toThrow(`bad source: ${name}`);
  }
});
