import type { Stop } from './platform.ts';

/** Listeners by event name. A listener that a call removes or adds does not disturb the round in progress. */
export class Emitter<Events> {
  readonly #listeners = new Map<keyof Events, Set<(detail: never) => void>>();

  on<E extends keyof Events>(event: E, listener: (detail: Events[E]) => void): Stop {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  once<E extends keyof Events>(event: E, listener: (detail: Events[E]) => void): Stop {
    const stop = this.on(event, (detail) => {
      stop();
      listener(detail);
    });
    return stop;
  }

  emit<E extends keyof Events>(event: E, detail: Events[E]): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener(detail as never);
  }

  clear(): void {
    this.#listeners.clear();
  }

  has(event: keyof Events): boolean {
    return (this.#listeners.get(event)?.size ?? 0) > 0;
  }
}

/** A detail whose listeners may refuse what is about to happen. */
export function preventable<T extends object>(facts: T) {
  let prevented = false;
  return {
    detail: {
      ...facts,
      prevent: () => {
        prevented = true;
      },
    },
    isPrevented: () => prevented,
  };
}
