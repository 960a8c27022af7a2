/** Chance that a seed decides: the same seed gives the same numbers in the same order. */
export class Chance {
  #state: number;

  constructor(seed: number) {
    this.#state = seed >>> 0;
  }

  /** From 0 up to 1. */
  #next(): number {
    this.#state = (this.#state + 0x6d2b79f5) >>> 0;
    let mixed = this.#state;
    mixed = Math.imul(mixed ^ (mixed >>> 15), mixed | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  is(likelihood: number): boolean {
    return this.#next() < likelihood;
  }

  /** A whole number below the limit. */
  upTo(limit: number): number {
    return Math.floor(this.#next() * limit);
  }

  between(from: number, to: number): number {
    return from + this.#next() * (to - from);
  }

  /** A number in the range, on a logarithmic scale: one from 10 to 100 is as likely as one from 100 to 1000. */
  spread(from: number, to: number): number {
    return from * (to / from) ** this.#next();
  }

  oneOf<T>(list: readonly T[]): T {
    return list[this.upTo(list.length)];
  }
}
