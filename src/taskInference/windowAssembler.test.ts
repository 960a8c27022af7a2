import { afterEach, beforeEach, expect, it } from 'vitest';
import { Desk } from './engine/testing/desk.ts';

let desk: Desk;

beforeEach(async () => {
  desk = await Desk.open();
});
afterEach(() => desk.close());

it('names five minutes on a page, and freezes the block ten minutes after the person stopped', async () => {
  await desk.browse('https://docs.example.com/plan', 5);
  await desk.browse('https://mail.example.com/inbox', 2);
  await desk.wait(1);
  expect(desk.rows()).toEqual([['plan', '09:00:00,09:05:00', 300, 0]]);
  expect(desk.hub.getLiveBlock()).toMatchObject({ title: 'plan', evidence: 'About plan', is_live: true });
  await desk.wait(20);
  expect(desk.rows()).toEqual([
    ['plan', '09:00:00,09:05:00', 300, 1],
    ['inbox', '09:05:00,09:07:00', 120, 1],
  ]);
  expect(desk.hub.getLiveBlock()).toBeNull();
});
