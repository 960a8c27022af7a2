import { rowExtent } from '@workmosaic/shared';
import { expect, it, onTestFinished } from 'vitest';
import { Desk } from './testing/desk.ts';

const page = (address: string, title = 'Plan') => ({ address, title });
const EXCEL = { app: 'Excel' };
const WORD = { app: 'Word' };
const FINDER = { app: 'Finder' };
/** In no order that returns soon, and six in the middle. */
const AT_RANDOM = [2, 6, 14, 3, 7, 1, 25, 5, 6, 4, 9];

type Place = { app: string } | ((turn: number) => ReturnType<typeof page>);

async function hourOf(places: Place[], seconds: number[], { isCalling = false } = {}): Promise<Desk> {
  const audioPresence = {
    available: true,
    isAppAudible: () => false,
    micHolders: () => (isCalling ? [{ name: 'zoom.us' }] : []),
  };
  const desk = await Desk.open({ deps: { audioPresence } });
  onTestFinished(() => desk.close());
  // The first look at the keyboard counts for five seconds, whatever was in front.
  await desk.wait(0.1);
  const endMs = desk.clock.now() + 60 * 60_000;
  for (let turn = 0; desk.clock.now() < endMs; turn++) {
    const place = places[turn % places.length];
    const minutes = Math.min(seconds[turn % seconds.length] / 60, (endMs - desk.clock.now()) / 60_000);
    if (typeof place === 'function') {
      const { address, title } = place(turn);
      await desk.browse(address, minutes, { title });
    } else {
      desk.focus(place.app);
      await desk.work(minutes);
    }
  }
  desk.focus('Google Chrome');
  isCalling = false;
  await desk.wait(30);
  return desk;
}

it.each<{ what: string; places: Place[]; seconds: number[]; isCalling?: boolean }>([
  {
    what: 'a map whose address follows the person',
    places: [(turn) => page(`https://maps.example.com/?at=${turn}`)],
    seconds: [4],
  },
  {
    what: 'a hundred pictures',
    places: [(turn) => page(`https://pictures.example.com/${turn}`, `Picture of ${'x'.repeat(turn)}`)],
    seconds: [4],
  },
  { what: 'two documents in turn', places: [EXCEL, WORD], seconds: [9] },
  { what: 'two documents in quick turn', places: [EXCEL, WORD], seconds: [4.6] },
  {
    what: 'a page and a sheet at random',
    places: [() => page('https://docs.example.com/plan'), EXCEL],
    seconds: AT_RANDOM,
  },
  { what: 'a look at another document each minute', places: [WORD, EXCEL], seconds: [60, 8] },
  { what: 'documents in turn during a call', places: [EXCEL, WORD, FINDER], seconds: [6], isCalling: true },
])('counts the hour that goes to $what', async ({ places, seconds, isCalling }) => {
  const desk = await hourOf(places, seconds, { isCalling });
  const minutes = desk.rows().reduce((sum, [, , activeSec]) => sum + activeSec / 60, 0);
  expect(minutes).toBeGreaterThanOrEqual(57);
  expect(minutes).toBeLessThanOrEqual(60);
});

it('tells of no window that was only crossed', async () => {
  const desk = await hourOf([WORD, FINDER, EXCEL, FINDER], [300, 6]);
  expect(new Set(desk.rows().map(([title]) => title))).toEqual(new Set(['Word', 'Excel']));
});

it('draws nothing twice when short visits count that were left out before', async () => {
  const desk = await Desk.open();
  onTestFinished(() => desk.close());
  const workOn = async (app: string, seconds: number) => {
    desk.focus(app, `${app} file.docx`);
    for (let sec = 0; sec < seconds; sec += 2) {
      await desk.work(2 / 60);
      const live = rowExtent(desk.hub.getLiveBlock() ?? { occurred_at: '' });
      const starts = desk.store.selectTail({ userId: 'ada' }).data.map((row) => rowExtent(row).start);
      expect(starts.filter((start) => start > live.start && start < live.end)).toEqual([]);
    }
  };
  for (const app of ['Notes', 'Mail', 'Figma', 'Excel']) await workOn(app, 120);
  for (const app of ['Notes', 'Mail']) await workOn(app, 50);
  // Without the short looks at Excel, the time in Figma is a row of its own.
  for (let turn = 0; turn < 22; turn++) {
    await workOn('Figma', 26);
    await workOn('Excel', 6);
  }
});
