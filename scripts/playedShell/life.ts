/** Where the shell stands in its life, which decides what can be called. */
export const life = { isReady: false };

export function needsReady(what: string): void {
  if (!life.isReady) throw new Error(`${what} can't be used before the app is ready`);
}

export function needsStart(what: string): void {
  if (life.isReady) throw new Error(`${what} can only be used before the app is ready`);
}

/** The shell sees that a key is there, and reads its `undefined` as a wish. */
export function refuseUndefined(options: object, path = 'options'): void {
  for (const [key, value] of Object.entries(options)) {
    if (value === undefined) throw new TypeError(`${path}.${key} is undefined`);
    if (Object.getPrototypeOf(value) === Object.prototype) refuseUndefined(value, `${path}.${key}`);
  }
}
