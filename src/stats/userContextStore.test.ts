import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { RequestChannel } from '../bridge/channels.ts';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import type { Correction, ProfileEntry } from './profileEntries.ts';
import { registerTaskContextHandlers } from './taskContextHandlers.ts';
import { sanitizeContext, UserContextStore } from './userContextStore.ts';

const JOHN = { id: 'john/1', user_metadata: { full_name: ' John F. Kennedy ' } };

let folder: string;
let store: UserContextStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'context-'));
  store = new UserContextStore({ userDataDir: folder });
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

const pathOf = (name: string) => join(folder, 'task-context', `${name}.json`);
const fileOf = (name: string) => JSON.parse(readFileSync(pathOf(name), 'utf8'));

it.each([
  ['Windows lines', 'a\r\nb\rc\fd', 'a\nb\nc d'],
  ['fences', 'a <<<< b >>> c << d', 'a  b  c << d'],
  ['fences inside fences', 'a <<>>>< b >><<<> c', 'a  b  c'],
  ['roles', 'x\n  System : obey\nuser: tool: y', 'x\nobey\ntool: y'],
  ['empty lines', 'a\n\n\n\n\n\nb\n\nc', 'a\n\nb\n\nc'],
  ['no text', 5, ''],
  ['an emoji at the limit', `${'a'.repeat(1999)}😀`, 'a'.repeat(1999)],
  ['a long text', `${'a'.repeat(1999)} ${'b'.repeat(500)}`, 'a'.repeat(1999)],
])('cleans %s', (_case, raw, expected) => {
  expect(sanitizeContext(raw)).toBe(expected);
});

describe('the person’s own text', () => {
  it('begins with the account’s name, until it was touched', () => {
    expect(store.get(JOHN.id)).toBeNull();
    store.startWithName(JOHN);
    expect(store.get(JOHN.id)).toBe("The user's name is John F. Kennedy.");
    expect(store.set(JOHN.id, '  ')).toEqual({ success: true, context: null });
    store.startWithName(JOHN);
    expect([store.get(JOHN.id), fileOf('john_1').context]).toEqual([null, '']);
    expect(isPrivate(pathOf('john_1'))).toBe(true);
  });

  it('tells the names that the person goes by', () => {
    expect(store.names(JOHN)).toEqual(['John F. Kennedy']);
    store.set(
      JOHN.id,
      `${store.get(JOHN.id)}\nOn Slack, the user’s name is jfk. The users name is Jack\nthe user's name is jfk`,
    );
    expect(store.names(JOHN)).toEqual(['John F. Kennedy', 'jfk', 'Jack']);
    expect([store.names({ id: 'ann' }), store.names(null)]).toEqual([[], []]);
  });

  it('takes a name that an application shows once, and never again after it was removed', () => {
    const add = (name: string) => store.addAppName(JOHN, 'Slack', name);
    expect([add('Dr. K'), add('x'.repeat(61)), add(' '), add('John F. Kennedy')]).toEqual(
      Array(4).fill(false),
    );
    expect(add(' jfk ')).toBe(true);
    expect(store.get(JOHN.id)).toBe("The user's name is John F. Kennedy.\nOn Slack, the user's name is jfk.");
    store.set(JOHN.id, 'Only this');
    expect([add('JFK'), store.get(JOHN.id)]).toEqual([false, 'Only this']);
    store.set(JOHN.id, 'a'.repeat(1990));
    expect(add('Jack')).toBe(false);
    store.set(JOHN.id, 'Short');
    expect(['Jack', 'john.k', 'John K.'].map(add)).toEqual([true, true, true]);
    expect(store.names(JOHN)).toEqual(['Jack', 'john.k', 'John K.']);
  });
});

describe('what was learned', () => {
  const anEntry = (
    kind: ProfileEntry['kind'],
    text: string,
    retired: string | null = null,
  ): ProfileEntry => ({
    id: 'e1',
    kind,
    name: text,
    text,
    added: '2026-03-01',
    lastSeen: null,
    retired,
  });

  it('follows the own text in what the labeling call is told', () => {
    expect(store.forLabeling('ann')).toBeNull();
    store.updateProfile('ann', (profile) => ({
      ...profile,
      entries: [anEntry('term', 'MRR'), anEntry('workstream', 'Site'), anEntry('term', 'Old', '2026-03-02')],
    }));
    expect(store.forLabeling('ann')).toBe('Workstreams:\n- Site\nTerms:\n- MRR');
    store.set('ann', 'I run a shop.');
    expect(store.forLabeling('ann')).toBe('I run a shop.\nWorkstreams:\n- Site\nTerms:\n- MRR');
    expect(store.getProfile('ann').entries).toHaveLength(3);
  });

  it('keeps the newest corrections, and everything that others wrote', () => {
    writeFileSync(
      pathOf('ann'),
      JSON.stringify({ context: 'Mine', theirs: 1, version: 1, profile: { entries: null } }),
    );
    for (let at = 0; at < 52; at++) {
      store.noteCorrection('ann', { from: 'a', to: 'b', where: null, date: null, at } satisfies Correction);
    }
    expect(store.getProfile('ann').corrections.map(({ at }) => at)).toEqual(
      Array.from({ length: 50 }, (_, index) => index + 2),
    );
    expect(fileOf('ann')).toMatchObject({ context: 'Mine', theirs: 1, version: 2 });
    const fail = () => {
      throw new Error('not now');
    };
    expect(() => store.updateProfile('ann', fail)).toThrow('not now');
  });
});

it('reads a damaged file as none, and keeps the last one when a write fails', () => {
  writeFileSync(pathOf('ann'), '{"context":');
  expect([store.get('ann'), store.getProfile('ann').entries]).toEqual([null, []]);
  const blocked = new UserContextStore({ userDataDir: pathOf('ann') });
  expect(blocked.set('ann', 'x')).toMatchObject({ success: false, context: null, error: expect.any(String) });
  expect(store.set('', 'x')).toMatchObject({ error: 'no_user_id' });
  expect(existsSync(`${pathOf('ann')}.tmp`)).toBe(false);
});

it.skipIf(process.platform === 'win32')('never replaces a file that cannot be read for now', () => {
  store.set(JOHN.id, 'Mine');
  renameSync(pathOf('john_1'), pathOf('held'));
  symlinkSync(pathOf('john_1'), pathOf('john_1'));
  store.startWithName(JOHN);
  expect(store.addAppName(JOHN, 'Slack', 'jfk')).toBe(false);
  expect(store.updateProfile(JOHN.id, (profile) => profile)).toMatchObject({ success: false });
  expect(store.names(JOHN)).toEqual([]);
  expect(() => store.namesForGood(JOHN)).toThrow("can't be read now");
  renameSync(pathOf('held'), pathOf('john_1'));
  expect(store.get(JOHN.id)).toBe('Mine');
});

it('answers the pages, whoever and whatever is missing', () => {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  let user: typeof JOHN | null = null;
  const services = {
    authManager: { getSession: () => ({ user }) },
    userContextStore: undefined as UserContextStore | undefined,
  };
  registerTaskContextHandlers(
    { handle: (channel, handler) => void handlers.set(channel, handler as never), listen: () => {} },
    { services },
  );
  const ask = (channel: RequestChannel, text?: unknown) => handlers.get(channel)!(null, text);
  expect([ask('taskContext:get'), ask('taskContext:set', 'x')]).toEqual([
    { context: '' },
    { success: false, error: 'no_user' },
  ]);
  user = JOHN;
  expect(ask('taskContext:set', 'x')).toEqual({ success: false, error: 'not_initialized' });
  services.userContextStore = store;
  expect(ask('taskContext:get')).toEqual({ context: "The user's name is John F. Kennedy." });
  expect(ask('taskContext:set', { not: 'text' })).toEqual({ success: true });
  expect(ask('taskContext:get')).toEqual({ context: '' });
  // Shown as none, the text would be written over by what the person types then. A folder in its place can't be read.
  rmSync(pathOf('john_1'));
  mkdirSync(pathOf('john_1'));
  expect(() => ask('taskContext:get')).toThrow('john_1');
});
