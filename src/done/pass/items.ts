import { cutText } from '@workmosaic/shared';
import type { Span } from '../../stats/index.ts';

/** What the pass reads of a visit. */
export type DoneSpan = Pick<
  Span,
  | 'span_id'
  | 'local_date'
  | 'surface_type'
  | 'surface_identity'
  | 'app'
  | 'tab_id'
  | 'surface_title'
  | 'first_opened_at'
  | 'last_active_at'
  | 'active_seconds'
  | 'call_key'
>;

interface Placed {
  /** Epoch milliseconds. */
  t: number;
  span: DoneSpan | null;
}

export interface LineItem extends Placed {
  type: 'line';
  surface: string | null;
  /** The person wrote it; else it is a reply. */
  you: boolean;
  text: string;
}

export interface EditItem extends Placed {
  type: 'edit';
  text: string;
}

export interface ClickItem extends Placed {
  type: 'click';
  control: string;
  /** What the page announced. */
  said: string[];
  /** What appeared on it after a message was sent. */
  showed: string[];
}

export interface MeetingItem extends Placed {
  type: 'meeting';
  end: number;
  app: string;
  /** That of its room, or else of what the call was mostly spent on. */
  thread: string;
}

/** One piece of evidence. */
export type Item = LineItem | EditItem | ClickItem | MeetingItem;

export function clip(text: string, cap: number): string {
  return text.length > cap ? `${cutText(text, cap - 1)}…` : text;
}
