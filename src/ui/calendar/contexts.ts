import type { DayRange } from '@workmosaic/shared';
import { createContext } from 'react';
import type { DoneRow } from '../done/index.ts';
import type { TimelineBlock } from '../timeline/index.ts';

export type TasksSource = (range: DayRange) => Promise<DoneRow[]>;

/** The copy button of the toolbar; a calendar that copies nothing has none. */
export interface CopyControl {
  /** The next day that is clicked is copied. */
  armed: boolean;
  copied: boolean;
  toggle: () => void;
  /** Copies the whole week at once. */
  week: boolean;
}

/** The block that was chosen last. Each block asks for itself, so that the whole grid isn't drawn again to mark one. */
export class ChosenBlock {
  #key: string | undefined;
  readonly #listeners = new Set<() => void>();
  readonly #open: (block: TimelineBlock) => void;

  constructor(open: (block: TimelineBlock) => void) {
    this.#open = open;
  }

  readonly choose = (block: TimelineBlock) => {
    this.#key = block.key;
    for (const listener of this.#listeners) listener();
    this.#open(block);
  };
  readonly is = (key: string) => this.#key === key;
  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };
}

/** The grid draws the blocks itself and passes them no properties of ours. */
export const ChosenBlockContext = createContext(new ChosenBlock(() => undefined));
