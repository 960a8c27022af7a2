/** A prompt with fewer telling words, such as "now add tests", has no subject of its own. */
const OWN_SUBJECT_WORDS = 3;
const STEM_LETTERS = 5;
const COMMON_WORDS =
  /^(about|after|again|also|before|could|does|every|from|have|into|just|make|more|only|please|should|some|still|that|their|them|then|there|these|they|this|what|when|where|which|with|would|your)$/;

interface Conversation {
  place: string;
  label: string;
  stems: Set<string>;
}

/** Finds prompts of the same work by their words, since a request doesn't say in which chat a prompt was typed. */
export class Conversations {
  /** The conversation with the latest prompt comes first. */
  #known: Conversation[] = [];

  constructor(runningTasks: readonly { label: string; evidence?: string }[]) {
    for (const { label, evidence } of runningTasks) {
      const [, place, words] = /^([^:]+): “(.*)/s.exec(evidence ?? '') ?? [];
      if (place) this.#known.unshift({ place, label, stems: stemsOf(`${label} ${words}`) });
    }
  }

  /** The label of what an agent was last asked for in the project. */
  latestIn(project: string): string | undefined {
    return this.#known.find(({ place }) => projectOf(place) === `(${project})`)?.label;
  }

  /** The label of the work that the prompts continue, or `ownLabel` if they begin something new. */
  labelOf(place: string, prompts: string, ownLabel: string): string {
    const stems = stemsOf(prompts);
    const sharedWith = (other: Conversation) => [...stems].filter((stem) => other.stems.has(stem)).length;
    const [closest] = this.#known
      .filter((each) => projectOf(each.place) === projectOf(place))
      .sort((a, b) => sharedWith(b) - sharedWith(a));
    const continuesClosest = closest && (sharedWith(closest) > 0 || stems.size < OWN_SUBJECT_WORDS);
    const conversation = continuesClosest ? closest : { place, label: ownLabel, stems };
    for (const stem of stems) conversation.stems.add(stem);
    this.#known = [conversation, ...this.#known.filter((each) => each !== conversation)];
    return conversation.label;
  }
}

/** The project in brackets, if any: work in "Terminal (webapp)" may continue in "Code (webapp)". */
function projectOf(place: string): string {
  return /\(.+\)$/.exec(place)?.[0] ?? place;
}

export function stemsOf(text: string): Set<string> {
  const words = text.toLowerCase().match(/\p{L}{4,}/gu) ?? [];
  return new Set(words.filter((word) => !COMMON_WORDS.test(word)).map((word) => word.slice(0, STEM_LETTERS)));
}
