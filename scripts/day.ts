import { messageOf } from '@workmosaic/shared';
import { playDay } from '../days/player/playDay.ts';
import { readRecordedDay } from '../days/player/recordedDay.ts';
import { toJson, toText } from '../days/player/timeline.ts';

/** Plays a recorded day through the whole program and prints the timeline that it stored, or `--all` that it left. */
const args = process.argv.slice(2);
const path = args.find((argument) => !argument.startsWith('--')) ?? 'days/ordinary.json';

try {
  const day = readRecordedDay(path);
  // The program's own messages are for its log.
  if (!process.env.DEBUG) console.log = console.warn = console.error = () => undefined;
  const results = await playDay(day);
  const { timeline } = results;
  const told = args.includes('--json') ? toJson(timeline) : toText(timeline, day.timezone);
  const text = args.includes('--all') ? JSON.stringify(results, null, 2) : told;
  process.stdout.write(`${text}\n`, () => process.exit(0));
} catch (error) {
  const message = messageOf(error);
  process.stderr.write(`${message}\n`, () => process.exit(1));
}
