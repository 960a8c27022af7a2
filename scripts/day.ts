import { messageOf } from '@workmosaic/shared';
import { playDay } from '../days/player/playDay.ts';
import { readRecordedDay } from '../days/player/recordedDay.ts';
import { toJson, toText } from '../days/player/timeline.ts';

/** Plays a recorded day through the whole program and prints the timeline that it stored. */
const args = process.argv.slice(2);
const path = args.find((argument) => !argument.startsWith('--')) ?? 'days/ordinary.json';

try {
  const day = readRecordedDay(path);
  // The program's own messages are for its log.
  if (!process.env.DEBUG) console.log = console.warn = console.error = () => undefined;
  const entries = await playDay(day);
  const text = args.includes('--json') ? toJson(entries) : toText(entries, day.timezone);
  process.stdout.write(`${text}\n`, () => process.exit(0));
} catch (error) {
  const message = messageOf(error);
  process.stderr.write(`${message}\n`, () => process.exit(1));
}
