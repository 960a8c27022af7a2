import { hash } from 'node:crypto';

/** Why a window was read. */
export type ReadCause = 'poll' | 'title' | 'view' | 'sent' | 'finished';

/** One line of a window, as an extractor renders it. */
export interface ReadLine {
  text: string;
  /** The sender with its colon, as it stands in front of `text`. */
  author: string | null;
  /** The message's number in its conversation, where the application tells it. */
  seq?: number;
  /** Which of the view's lists of messages it stands in: a thread may be open beside a channel. */
  list?: number;
}

/** One line of the typed-line ledger. Lines are in no order of time; readers sort by `ts`. */
export interface DeltaRow {
  /** Of a native row, when the window was read, which can be minutes after the line appeared. */
  ts: number;
  /** The local day on which the row was written. */
  local_date: string;
  user_id: string | null;
  /** Of a native row, the span that was open when the read began: it lags a switch inside the application. */
  surface_identity: string | null;
  surface_type: 'app' | 'web';
  app: string | null;
  tab_id: number | null;
  read: 'ax' | 'web';
  /** The surface that a native read itself shows. */
  read_identity?: string;
  why?: ReadCause;
  /** A snapshot is a whole view that fits no earlier read; a confirmation is what a page announced after a click. */
  kind: 'snapshot' | 'delta' | 'click' | 'confirm';
  author: string | null;
  text?: string;
  /** The name of the control that was clicked. */
  target?: string | null;
  role?: string | null;
  click_ts?: number | null;
  seq?: number;
  seq_span?: [number, number];
}

/** Identifies a row across reads of the ledger. Stored in the file of sent lines, so it must never change. */
export function rowKey(row: Pick<DeltaRow, 'ts' | 'kind' | 'surface_identity' | 'text' | 'target'>): string {
  const digest = hash('sha1', String(row.text ?? row.target ?? ''));
  return [row.ts, row.kind, row.surface_identity ?? '', digest.slice(0, 12)].join('|');
}
