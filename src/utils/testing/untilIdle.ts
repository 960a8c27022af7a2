import { createHook } from 'node:async_hooks';
import { setImmediate as nextTurn } from 'node:timers/promises';

/** Files that are read or written just now. `getActiveResourcesInfo` leaves out some of them from Node 26 on. */
const fileWork = new Set<number>();
const noteFileWork = {
  init(id: number, type: string) {
    if (/^(FSREQ|FILEHANDLECLOSE)/.test(type)) fileWork.add(id);
  },
  after: (id: number) => void fileWork.delete(id),
  /** Spares newer versions of Node the calls for each promise. */
  trackPromises: false,
};
createHook(noteFileWork).enable();

let waitingHere = 0;

/** Whether anything but this module goes on in a later turn of the event loop. */
function hasTurnsToCome(): boolean {
  const turns = process.getActiveResourcesInfo().filter((resource) => resource === 'Immediate');
  return turns.length > waitingHere;
}

/**
 * Waits until this process works on no file and puts nothing off to its next turn, however long that takes. Sockets and
 * real timers don't count, as servers have them for ever: `isBusy` tells of what else has to end.
 */
export async function untilIdle(isBusy = () => false): Promise<void> {
  // What ends in one turn may begin the next thing as that turn closes.
  for (let idleTurns = 0; idleTurns < 2; idleTurns++) {
    waitingHere++;
    await nextTurn();
    waitingHere--;
    if (fileWork.size > 0 || hasTurnsToCome() || isBusy()) idleTurns = -1;
  }
}
