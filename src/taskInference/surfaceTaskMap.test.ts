import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { SurfaceTaskMap } from './surfaceTaskMap.ts';

const MINUTE = 60_000;
const NOW = Date.parse('2026-03-10T12:00:00Z');

let folder: string;
let map: SurfaceTaskMap;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'surface-map-'));
  map = new SurfaceTaskMap(folder);
  map.load('ada');
});

afterEach(async () => {
  await map.flush();
  rmSync(folder, { recursive: true });
});

const fileOf = (name: string) => join(folder, 'surface-task-maps', name);
/** Binds surfaces to a task of its own, some minutes ago. */
const bind = (title: string, surfaces: string[], minutesAgo = 0, evidence = '') =>
  map.assignTask(surfaces, title, null, NOW - minutesAgo * MINUTE, false, evidence);

it('continues the task whose title is named, and keeps what first was said about it', () => {
  const session = bind('Plan', ['app:A', 'app:B'], 5, 'Drafting the plan');
  expect(map.assignTask(['app:C'], 'Budget', 'Plan ', NOW)).not.toBe(session);
  const contentIds = new Set(['https://x.org/']);
  expect(
    map.assignTask(
      ['https://x.org/', 'app:B'],
      'Final plan',
      'Plan',
      NOW,
      false,
      'Polishing it',
      true,
      contentIds,
    ),
  ).toBe(session);
  expect(map.get('https://x.org/')).toEqual({
    session_id: session,
    canonical_title: 'Final plan',
    evidence: 'Drafting the plan',
    latest_evidence: 'Polishing it',
    last_affirmed_at: NOW,
    bound_with_content: true,
  });
  expect(map.get('app:B')?.bound_with_content).toBe(false);
  expect(map.get('app:A')).toMatchObject({ canonical_title: 'Plan', latest_evidence: 'Polishing it' });
  // The first sentence again is no news.
  map.assignTask(['app:A'], 'Plan', 'Plan', NOW, false, 'Drafting the plan');
  expect(map.sessionEvidence().get(session)).toBe('Polishing it');
  expect(map.sessionTitles().get(session)).toBe('Plan');
});

it('replaces a binding whole, and keeps a task provisional until something tells what it is about', () => {
  const bout = map.assignTask(['https://x.com/home'], 'Scrolling X', null, NOW, true, 'e');
  expect([...map.sessionKinds()]).toEqual([[bout, 'scroll']]);
  map.assignTask(['https://x.com/home'], 'Thin', null, NOW, false, '', true);
  expect(map.get('https://x.com/home')).toEqual({
    session_id: expect.any(String),
    canonical_title: 'Thin',
    last_affirmed_at: NOW,
    provisional: true,
    bound_with_content: false,
  });
  map.assignTask(['app:A'], 'Thin', 'Thin', NOW, false, '', true);
  expect(map.recentTasks(NOW)).toEqual([]);
  map.assignTask(['app:B'], 'Thin', 'Thin', NOW, false, '', false);
  expect(map.recentTasks(NOW)[0].surface_ids).toEqual(['https://x.com/home', 'app:A', 'app:B']);
});

it('offers the tasks of the day, each once', () => {
  bind('Plan', ['app:A'], 24 * 60);
  bind('Old', ['app:B'], 24 * 60 + 1);
  map.assignTask(['app:C'], 'Plan', 'Plan', NOW, false, 'About it');
  expect(map.recentTasks(NOW)).toEqual([
    { title: 'Plan', surface_ids: ['app:A', 'app:C'], evidence: 'About it' },
  ]);
});

it('keeps each person a private file, also through a quick switch there and back', async () => {
  bind('First', ['app:A']);
  await map.flush();
  bind('Second', ['app:A']);
  map.load('b/o b');
  expect(map.size).toBe(0);
  bind('Bob', ['app:A']);
  // Nothing of this has reached the disk yet.
  expect(map.load('ada')).toBe(1);
  expect(map.get('app:A')?.canonical_title).toBe('Second');
  await map.flush();
  expect(JSON.parse(readFileSync(fileOf('b_o_b.json'), 'utf8'))).toMatchObject({
    version: 2,
    user_id: 'b/o b',
    entries: { 'app:A': { canonical_title: 'Bob' } },
  });
  expect(isPrivate(fileOf('ada.json'))).toBe(true);
  expect(new SurfaceTaskMap(folder).load('ada')).toBe(1);
  expect([map.load(null), map.userId]).toEqual([0, null]);
});

it('reads older files, and takes a broken one for empty', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  writeFileSync(
    fileOf('old.json'),
    JSON.stringify({
      entries: { 'app:A': { session_id: 's', canonical_title: 'T', last_attributed_at: NOW } },
    }),
  );
  map.load('old');
  expect(map.get('app:A')).toEqual({ session_id: 's', canonical_title: 'T', last_affirmed_at: NOW });
  writeFileSync(fileOf('broken.json'), '{"entries": ');
  expect([map.load('new'), warn.mock.calls.length, map.load('broken')]).toEqual([0, 0, 0]);
  expect(warn).toHaveBeenCalledWith('[SurfaceTaskMap] parse failed:', expect.any(String));
  await map.clear();
  expect(existsSync(fileOf('new.json'))).toBe(false);
  bind('Mended', ['app:A']);
  await map.flush();
  await map.clear();
  expect(JSON.parse(readFileSync(fileOf('broken.json'), 'utf8')).entries).toEqual({});
});
