/** Where the shell stands in its life, which decides what can be called. */
export const life = { isReady: false, isOver: false };

export function needsReady(what: string): void {
  if (!life.isReady) throw new Error(`${what} can't be used before the app is ready`);
}

export function needsStart(what: string): void {
  if (life.isReady) throw new Error(`${what} can only be used before the app is ready`);
}

/** The real shell takes a key for given even when its value is undefined, and does something that nobody asked for. */
export function refuseUndefined(options: object, path = 'options'): void {
  for (const [key, value] of Object.entries(options)) {
    if (value === undefined) throw new TypeError(`${path}.${key} is undefined`);
    if (Object.getPrototypeOf(value) === Object.prototype) refuseUndefined(value, `${path}.${key}`);
  }
}
