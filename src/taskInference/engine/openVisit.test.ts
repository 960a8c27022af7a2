import { expect, it, onTestFinished } from 'vitest';
import { Desk, type DeskOptions } from './testing/desk.ts';

async function openDesk(options?: DeskOptions): Promise<Desk> {
  const desk = await Desk.open(options);
  onTestFinished(() => desk.close());
  return desk;
}

const visits = (desk: Desk) =>
  desk.ledger().map(({ surface_identity, active_seconds }) => [surface_identity, active_seconds]);

it('brings back what was open when the process was killed, up to the last half minute and only once', async () => {
  const desk = await openDesk();
  desk.focus('Xcode');
  await desk.work(20);
  await desk.kill();
  await desk.kill();
  expect(visits(desk)).toEqual([['app:Xcode', 1200]]);

  // A page is told only once, at its end.
  await desk.browse('https://docs.example.com/plan', 45);
  await desk.kill();
  await desk.restart();
  expect(visits(desk)).toEqual([
    ['app:Xcode', 1200],
    ['https://docs.example.com/plan', 2700],
  ]);
  await desk.wait(30);
  expect(desk.rows().map(([title, , activeSec]) => [title, activeSec])).toEqual([
    ['Xcode', 1200],
    ['plan', 2700],
  ]);
});

it('brings back neither a visit of seconds nor the time after the person had left', async () => {
  const desk = await openDesk();
  desk.focus('Xcode');
  await desk.work(2);
  await desk.wait(4);
  await desk.kill();
  expect(visits(desk)).toEqual([['app:Xcode', 180]]);
  desk.focus('Notes');
  await desk.work(1 / 12);
  await desk.kill();
  expect(visits(desk)).toHaveLength(1);
});

it('counts what the person read until they ended the program', async () => {
  const desk = await openDesk();
  desk.focus('Preview');
  await desk.work(2);
  await desk.wait(4);
  desk.touch();
  await desk.restart();
  expect(visits(desk)).toEqual([['app:Preview', 360]]);
});

it('goes on counting a call in which the person only listens when the process is killed', async () => {
  const audioPresence = {
    available: true,
    isAppAudible: () => true,
    micHolders: () => [{ name: 'zoom.us' }],
  };
  const desk = await openDesk({ deps: { audioPresence } });
  desk.focus('zoom.us', 'Weekly sync');
  const minutes = () =>
    Math.round(visits(desk).reduce((sum, [, activeSec]) => sum + Number(activeSec), 0) / 60);
  await desk.work(2);
  await desk.wait(4);
  await desk.kill();
  expect(minutes()).toBe(6);
  await desk.wait(20);
  await desk.restart();
  expect(minutes()).toBe(26);
});
