import { expect, it, vi } from 'vitest';
import { runningManager } from '../settings/testing/testManager.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { checkAndRollover, DayRolloverScheduler } from './dayRollover.ts';

/** A running program whose person lives in the zone; `days` lists each day that began, and when. */
async function aPersonIn(timezone: string, start: string) {
  const clock = new JumpingClock(Date.parse(start));
  const computer = { timezone };
  const hostTimezone = () => computer.timezone;
  const { manager } = await runningManager({ now: clock.now, timers: clock, hostTimezone });
  manager.settings.timezone = timezone;
  const days: [string | null | undefined, string][] = [];
  manager.onChange(({ changes }) => {
    if ('last_active_day' in changes) days.push([changes.last_active_day, at(clock)]);
  });
  const scheduler = new DayRolloverScheduler(manager, clock, hostTimezone);
  return { clock, manager, days, computer, scheduler };
}

const at = (clock: JumpingClock) => new Date(clock.now()).toISOString().slice(0, 16);

it.each([
  {
    case: 'through the short day of a clock change',
    timezone: 'Europe/Berlin',
    start: '2026-03-28T22:02Z',
    end: '2026-03-30T12:00Z',
    expected: [
      ['2026-03-28', '2026-03-28T22:02'],
      ['2026-03-29', '2026-03-28T23:02'],
      ['2026-03-30', '2026-03-29T22:02'],
    ],
  },
  {
    case: 'where the clock change skips midnight itself',
    timezone: 'America/Santiago',
    start: '2026-09-06T03:31Z',
    end: '2026-09-07T03:10Z',
    expected: [
      ['2026-09-05', '2026-09-06T03:31'],
      ['2026-09-06', '2026-09-06T04:01'],
      ['2026-09-07', '2026-09-07T03:01'],
    ],
  },
])("turns the day within minutes of the person's midnight, $case", async (example) => {
  const { clock, days, scheduler } = await aPersonIn(example.timezone, example.start);
  scheduler.start();
  scheduler.start();
  await clock.advanceTo(Date.parse(example.end));
  expect(days).toEqual(example.expected);
});

it('turns the day on waking from a sleep across midnight, and with the next check after a switch', async () => {
  const { clock, manager, days, scheduler } = await aPersonIn('Europe/Berlin', '2026-05-04T21:50Z');
  scheduler.start();
  await vi.waitFor(() => expect(days).toHaveLength(1));
  clock.set(Date.parse('2026-05-04T22:20Z'));
  manager.getCommandRouter().beginTransition();
  expect(await checkAndRollover(manager)).toEqual({ rolled: true });
  expect(days.map(([day]) => day)).toEqual(['2026-05-04']);

  manager.getCommandRouter().endTransition();
  await checkAndRollover(manager);
  await checkAndRollover(manager);
  expect(days.map(([day]) => day)).toEqual(['2026-05-04', '2026-05-05']);

  scheduler.stop();
  await clock.advanceTo(Date.parse('2026-05-06T12:00Z'));
  expect(days).toHaveLength(2);
});

it('lives in the zone that the computer finds itself in while it is awake', async () => {
  const { clock, manager, days, computer, scheduler } = await aPersonIn('Europe/Berlin', '2026-05-04T16:00Z');
  scheduler.start();
  await clock.advanceTo(Date.parse('2026-05-04T16:01Z'));
  computer.timezone = 'America/New_York';
  await clock.advanceTo(Date.parse('2026-05-04T16:02Z'));
  expect(manager.settings.timezone).toBe('America/New_York');
  await clock.advanceTo(Date.parse('2026-05-05T06:00Z'));
  expect(days.map(([, instant]) => instant)).toEqual(['2026-05-04T16:00', '2026-05-05T04:00']);

  manager.settings.timezone = 'Asia/Tokyo';
  await clock.advanceTo(Date.parse('2026-05-05T07:00Z'));
  expect(manager.settings.timezone).toBe('Asia/Tokyo');
  scheduler.stop();
});

it('says when it could not check', async () => {
  const { manager } = await aPersonIn('Europe/Berlin', '2026-05-04T21:50Z');
  vi.spyOn(manager.getCommandRouter(), 'dispatch').mockRejectedValue(new Error('full'));
  expect(await checkAndRollover(null)).toEqual({ rolled: false, reason: 'no_router' });
  expect(await checkAndRollover(manager)).toEqual({ rolled: false, reason: 'dispatch_error' });
});
