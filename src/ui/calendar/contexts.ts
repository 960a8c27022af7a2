import type { DayRange } from '@workmosaic/shared';
import { createContext } from 'react';
import type { DoneRow } from '../done/index.ts';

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

/** The grid draws the toolbar and the views itself and passes them no properties of ours, so these contexts do. */
export const CopyControlContext = createContext<CopyControl | null>(null);
export const TasksSourceContext = createContext<TasksSource | undefined>(undefined);
