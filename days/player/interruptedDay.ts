import { DayPlayer } from './dayPlayer.ts';
import { momentWriter, readMoment } from './moment.ts';
import type { BackendAddress } from './network.ts';
import { readRecordedDay } from './recordedDay.ts';
import { refuseWrites } from './refuseWrites.ts';

export interface InterruptedDayOptions {
  path: string;
  /** The program's files. */
  folder: string;
  /** Where it notes how far it got. */
  moment: string;
  /** Where it notes the end of the last visit that it heard of. */
  reported: string;
  backend: BackendAddress;
  /** When the program starts; until then the day passed without it. */
  fromMs: number;
}

/**
 * One life of the program on a recorded day, from any moment on and until it is killed or the day is over. It tells from
 * when on it records.
 */
const { path, folder, moment, reported, backend, fromMs }: InterruptedDayOptions = JSON.parse(
  process.argv[2],
);
process.on('message', (isDiskFull: boolean) => refuseWrites(isDiskFull));
console.log = console.warn = console.error = () => undefined;
const day = readRecordedDay(path);
const { events } = day;
const player = new DayPlayer(day, {
  folder,
  backend,
  onTimePasses: momentWriter(moment),
  onVisitReported: momentWriter(reported),
});
const isBefore = ({ at }: { at: number }) => day.start + at <= fromMs;
await player.live(events.filter(isBefore));
await player.passUntil(fromMs);
await player.begin({ reportedUntilMs: readMoment(reported) });
process.send!(player.clock.now());
await player.live(events.filter((event) => !isBefore(event)));
await player.end();
process.exit();
