import { isRecord } from '@workmosaic/shared';
import { AccountSwitcher } from './accountSwitcher.ts';
import { DayPlayer } from './dayPlayer.ts';
import { givenOptions } from './givenOptions.ts';
import { momentWriter, readMoment } from './moment.ts';
import type { BackendAddress } from './network.ts';
import { fillIn } from './placeholders.ts';
import { type DayEvent, needsProgram, readRecordedDay } from './recordedDay.ts';
import { refuseWrites } from './refuseWrites.ts';

export interface InterruptedDayOptions {
  path: string;
  /** The program's files. */
  folder: string;
  home: string;
  /** Where it notes how far it got. */
  moment: string;
  /** Where it notes the end of the last visit that it heard of. */
  reported: string;
  backend: BackendAddress;
  /** When the program starts; until then the day passed without it. */
  fromMs: number;
  /** So many events were over in earlier lives, with these answers. */
  eventsOver: number;
  answers: Record<string, unknown>;
  switchesAccounts: boolean;
}

export type LifeMessage =
  | { type: 'recording'; fromMs: number }
  /** It waits until the event's part outside the program is done. */
  | { type: 'reached'; event: DayEvent }
  | { type: 'over'; answers: Record<string, unknown> }
  | { type: 'switched' | 'refused'; how: string }
  | { type: 'problem'; what: string };

export type TorturerMessage = { type: 'goOn' } | { type: 'disk'; isFull: boolean };

/** One life of the program on a recorded day, from any moment on and until it is killed or the day is over. */
const options = givenOptions<InterruptedDayOptions>();
const { folder, home, moment, reported, backend, fromMs, eventsOver, answers } = options;
const tell = (message: LifeMessage) => void process.send!(message);
let goOn: () => void;
process.on('message', (message: TorturerMessage) => {
  if (message.type === 'disk') refuseWrites(message.isFull);
  else goOn();
});
process.once('disconnect', () => process.exit(1));
console.log = console.warn = console.error = () => undefined;
const day = readRecordedDay(options.path);
const player = new DayPlayer(day, {
  folder,
  home,
  backend,
  onTimePasses: momentWriter(moment),
  onVisitReported: momentWriter(reported),
});
const switcher = options.switchesAccounts ? new AccountSwitcher(player, day, tell) : null;

/** The part of an event that happens at this computer's desktop. */
const desktopPartOf = (event: DayEvent) =>
  event.who ? {} : { ...event, prompt: undefined, push: undefined };

async function begin(): Promise<void> {
  await player.passUntil(fromMs);
  await player.begin({ reportedUntilMs: readMoment(reported) });
  tell({ type: 'recording', fromMs: player.clock.now() });
}

async function live(recorded: DayEvent): Promise<void> {
  const event = fillIn((await switcher?.prepare(recorded)) ?? recorded, answers);
  await new Promise<void>((resolve) => {
    goOn = resolve;
    tell({ type: 'reached', event });
  });
  let answer = await player.happen(desktopPartOf(event));
  // A token that was renewed just before a kill is lost, and this request may be the first to find that out.
  if (isRecord(answer) && answer.error === 'no_valid_token') {
    await player.program?.signInAgainIfAsked();
    answer = await player.happen({ request: event.request });
  }
  if (isRecord(answer) && answer.success === false) {
    tell({ type: 'refused', how: `${event.request?.[0]} was refused: ${answer.error}` });
  }
  if (event.as) answers[event.as] = answer;
  tell({ type: 'over', answers });
}

for (const [index, event] of day.events.entries()) {
  const atMs = day.start + event.at;
  const isOver = index < eventsOver;
  if (!player.program && !isOver && (atMs >= fromMs || needsProgram(event) || event.end)) await begin();
  await (switcher ?? player).passUntil(atMs);
  // The desktop is set up again as it was.
  if (isOver) await player.happen(needsProgram(event) ? { focus: event.focus } : desktopPartOf(event));
  else await live(event);
  if (event.end) break;
}
if (!player.program) await begin();
await player.end();
process.exit();
