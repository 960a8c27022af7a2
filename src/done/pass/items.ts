import { cutText } from '@workmosaic/shared';
import type { Span } from '../../stats/index.ts';

/** The fields of a visit that are needed to list finished work. */
export type DoneSpan = Pick<
  Span,
  | 'span_id'
  | 'local_date'
  | 'surface_type'
  | 'surface_identity'
  | 'app'
  | 'tab_id'
  | 'surface_title'
  | 'surface_text'
  | 'agent_session_key'
  | 'asked_in'
  | 'asked_at'
  | 'asked_for'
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
  /** True for a line that the person wrote, false for a reply. */
  you: boolean;
  text: string;
  /** Written to a coding agent. */
  isPrompt?: true;
}

export interface EditItem extends Placed {
  type: 'edit';
  text: string;
}

export interface ClickItem extends Placed {
  type: 'click';
  control: string;
  /** What the page announced after the click. */
  said: string[];
  /** The page's content after a click on Send. */
  showed: string[];
}

export interface MeetingItem extends Placed {
  type: 'meeting';
  end: number;
  app: string;
  /** The thread of the meeting's own page or window, or else the one that took most of the call's time. */
  thread: string;
}

/** One piece of evidence for what the person did. */
export type Item = LineItem | EditItem | ClickItem | MeetingItem;

export function clip(text: string, cap: number): string {
  return text.length > cap ? `${cutText(text, cap - 1)}…` : text;
}
