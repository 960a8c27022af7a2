import { createHash } from 'node:crypto';
import type { NamedTask } from './endpoints/inferTask.ts';
import type { DoneEntry } from './finishedDays/doneEntries.ts';
import { capitalize } from './subjects.ts';

/** Such as "#launch on Slack", as only a rule calls it. */
const NAMED_WITH_PLACE = /^#?(.+) on \p{Lu}\S+$/u;
export const REWORDED = 'More work on';

/**
 * Says what the plain rules have found as a language model does, which keeps to no form. The same seed gives the same
 * answers, in whatever order they are asked for.
 */
export class ModelWording {
  readonly #seed: number;

  constructor(seed: number) {
    this.#seed = seed;
  }

  /**
   * Work has one name wherever it is done, often without a word on the running task that it continues. A task that is
   * said to continue is called differently now and then.
   */
  tasks(tasks: readonly NamedTask[], running: ReadonlySet<string>): object[] {
    return tasks.map(({ label, evidence, continuation_of, span_ids }) => {
      const name = capitalize(label.replace(NAMED_WITH_PLACE, '$1'));
      const isLinked = continuation_of !== null && running.has(name) && this.#isSo(0.5, 'linked', evidence);
      const isReworded = isLinked && this.#isSo(0.5, 'reworded', evidence);
      return {
        label: isReworded ? `${REWORDED} ${name}` : name,
        ...this.#mayLack('evidence', evidence, evidence),
        ...(isLinked ? { continuation_of: name } : this.#mayLack('continuation_of', null, evidence)),
        span_ids,
      };
    });
  }

  /** What was finished in several places is one entry, which cites all that led there. */
  entries(entries: readonly DoneEntry[]): DoneEntry[] {
    const finished = entries.find(({ kind }) => kind === 'done');
    if (!finished) return [...entries];
    return [{ ...finished, evidence: entries.flatMap(({ evidence }) => evidence) }];
  }

  /** The field as it is, as null, or left out. */
  #mayLack(field: string, value: unknown, about: string): object {
    if (this.#isSo(0.2, `no ${field}`, about)) return {};
    return { [field]: this.#isSo(0.2, `null for ${field}`, about) ? null : value };
  }

  /** Decided by the seed and by what it is about. */
  #isSo(likelihood: number, what: string, about: string): boolean {
    const [byte] = createHash('sha1').update([this.#seed, what, about].join('\n')).digest();
    return byte < likelihood * 256;
  }
}
