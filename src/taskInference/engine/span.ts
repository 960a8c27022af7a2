import type { Span as LedgerSpan } from '../../stats/index.ts';

/** A visit while the engine holds it: what its ledger line says, and marks that never reach the ledger. */
export interface Span extends Omit<LedgerSpan, 'classifier_label'> {
  media_active_seconds: number;
  classifier_label: string;

  /** The person typed on this bound surface, so its task is decided again. */
  _resend?: boolean;
  /** Opens or joins a new decision about a place whose binding went stale. */
  _placeExpired?: boolean;
  /** It was time to name the span, and the backend was away. */
  _unanswered?: boolean;
  /** An answer left the span out; it is asked about once more. */
  _wasLeftOut?: boolean;
  /** The lines typed on it that no labeling call has carried yet. */
  _deltaText?: string | null;
  _deltaYou?: boolean;
  /** The log says already that the watermark passed the span. */
  _trailingResidueLogged?: boolean;
  _stalePendingLogged?: boolean;
}

/** A native span's own content, as it was before a tick read the window again. */
export type SpanContent = Pick<
  Span,
  | 'surface_title'
  | 'surface_text'
  | 'agent_session_key'
  | 'asked_in'
  | 'asked_at'
  | 'asked_for'
  | 'convo_title'
>;

export function contentOf(span: Span): SpanContent {
  const { surface_title, surface_text, agent_session_key, asked_in, asked_at, asked_for, convo_title } = span;
  return { surface_title, surface_text, agent_session_key, asked_in, asked_at, asked_for, convo_title };
}

export type { LedgerSpan };
