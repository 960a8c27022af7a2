import { beforeEach, expect, it } from 'vitest';
import { CallPresence } from './calls.ts';

const ROOM = 'https://meet.google.com/abc-defg-hij';
const NEXT_ROOM = 'https://meet.google.com/xyz-defg-hij';

let holders: string[];
let events: Record<string, unknown>[];
let now: number;
let clock: CallPresence;

beforeEach(() => {
  holders = [];
  events = [];
  now = 0;
  clock = new CallPresence({
    micHolders: () => holders.map((name) => ({ name: 'helper', responsibleName: name })),
    now: () => now,
    logger: { log: (event) => void events.push(event) },
  });
});

/** Polls every five seconds up to a second, with the given applications at the microphone. */
function hold(untilSec: number, ...names: string[]): string | null {
  holders = names;
  while (now < untilSec * 1000) {
    now += 5000;
    clock.poll(now);
  }
  return clock.current()?.key ?? null;
}

const visit = (identity: string, atSec: number, endSec = atSec) =>
  clock.noteSurface({ identity, at: atSec * 1000, endAt: endSec * 1000 });

it('opens a call once the microphone was held for 30 s, and closes it after 60 s without', () => {
  expect(hold(25, 'Discord PTB')).toBeNull();
  expect(hold(90)).toBeNull();
  expect(hold(120, 'Dictation', 'Google Chrome', 'zoom.us')).toBeNull();
  expect(hold(125, 'Dictation', 'Google Chrome', 'zoom.us')).toBe('native:95000:zoom.us');
  expect(clock.current()).toEqual({
    key: 'native:95000:zoom.us',
    app: 'zoom.us',
    url: null,
    holderIsBrowser: false,
    surfaceKey: null,
    startedAt: 95_000,
  });
  expect(hold(175)).not.toBeNull();
  expect(hold(180, 'zoom.us')).not.toBeNull();
  expect(hold(235)).not.toBeNull();
  expect(hold(240)).toBeNull();
  expect(events).toEqual([
    { evt: 'call_open', key: 'native:95000:zoom.us', app: 'zoom.us' },
    { evt: 'call_close', key: 'native:95000:zoom.us', reason: 'released', duration_sec: 145 },
  ]);
});

it('keeps a call with its application until that one lets go', () => {
  hold(40, 'Slack');
  expect(hold(60, 'FaceTime', 'Slack')).toBe('native:5000:Slack');
  expect(hold(65, 'FaceTime')).toBe('native:65000:FaceTime');
  expect(events.slice(1)).toMatchObject([
    { evt: 'call_close', reason: 'holder_change', duration_sec: 60 },
    { evt: 'call_open' },
    { evt: 'call_rekey', from: 'native:5000:Slack', to: 'native:65000:FaceTime' },
  ]);
});

it('takes a browser for a call only with a meeting room, reported late or early enough', () => {
  expect(hold(200, 'Google Chrome')).toBeNull();
  visit('https://meet.google.com/landing', 100);
  expect(clock.current()).toBeNull();
  visit(ROOM, 20, 150);
  expect(clock.current()).toMatchObject({ key: 'meet:abc-defg-hij', app: 'Google Meet', startedAt: 20_000 });
  hold(300);
  hold(360, 'Google Chrome');
  expect(clock.current()).toBeNull();
});

it('parts back-to-back meetings by their rooms, but not a call of an application', () => {
  visit(ROOM, 1);
  expect(hold(60, 'Arc')).toBe('meet:abc-defg-hij');
  visit('https://example.com/', 61);
  visit(ROOM, 62);
  visit(NEXT_ROOM, 63);
  expect(clock.current()).toMatchObject({ key: 'meet:xyz-defg-hij', startedAt: 63_000 });
  expect(events.at(-1)).toMatchObject({ evt: 'call_rekey', reason: 'rekey', from: 'meet:abc-defg-hij' });
  expect(hold(70, 'Microsoft Teams')).toBe('native:65000:Microsoft Teams');
  visit(ROOM, 71);
  expect(clock.current()?.key).toBe('native:65000:Microsoft Teams');
});

it('takes a failing microphone list for a free microphone', () => {
  clock = new CallPresence({
    micHolders: () => {
      throw new Error('gone');
    },
  });
  expect(clock.poll(0)).toBeNull();
});
