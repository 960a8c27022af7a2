import { messageOf } from '@workmosaic/shared';
import { DayPlayer } from './dayPlayer.ts';
import type { Call } from './otherComputer.ts';

/** The process of another person's computer: it does what it is told, in the order in which it is told. */
if (!process.env.DEBUG) console.log = console.warn = console.error = () => undefined;
const player = new DayPlayer(...(JSON.parse(process.argv[2]) as ConstructorParameters<typeof DayPlayer>));

let last: Promise<unknown> = Promise.resolve();
process.on('message', ({ method, args }: Call) => {
  last = last
    .then(() => (player[method] as (...args: unknown[]) => unknown)(...args))
    .then(
      (answer) => process.send!({ answer }),
      (error) => process.send!({ error: messageOf(error) }),
    );
});
process.once('disconnect', () => process.exit());
