import type { Stop } from '../platform/platform.ts';

/** Holds one listener at most: a new one replaces the old. What the listener throws is only logged. */
export class SingleListener<Event> {
  readonly #name: string;
  #listener: ((event: Event) => unknown) | null = null;

  constructor(name: string) {
    this.#name = name;
  }

  set(listener: ((event: Event) => unknown) | null): Stop {
    this.#listener = listener;
    return () => {
      if (this.#listener === listener) this.#listener = null;
    };
  }

  tell(event: Event): void {
    try {
      this.#listener?.(event);
    } catch (error) {
      console.error(`[LocalServer] ${this.#name} listener failed:`, error);
    }
  }
}
