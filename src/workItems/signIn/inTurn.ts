/** By credential file, a promise that resolves when the newest work with it has ended. */
const lastTurns = new Map<string, Promise<unknown>>();

/**
 * All clients with the same credential take turns with what may spend its refresh token. A second refresh would send one
 * that is spent already, and so end a healthy connection.
 */
export function inTurn<Answer>(credential: string, work: () => Promise<Answer>): Promise<Answer> {
  const turn = Promise.resolve(lastTurns.get(credential)).then(work);
  lastTurns.set(credential, Promise.allSettled([turn]));
  return turn;
}
