import { cutText, groupBy } from '@workmosaic/shared';
import type { Span } from '../engine/span.ts';
import type { JoinedLine, JoinedSnapshot } from './joinDeltas.ts';

/** How much of somebody else's line is shown. */
export const OTHER_CLIP = 300;
/** How much of the view heads a span's lines. */
export const SNAPSHOT_HEAD = 500;
const HEAD_GAP = '\n\n';

export type EvidenceSpan = Pick<
  Span,
  'span_id' | 'surface_identity' | 'last_active_at' | 'surface_text' | '_resend' | '_deltaText' | '_deltaYou'
>;

export interface DeltaEvidenceOptions {
  deltas: readonly JoinedLine[];
  snapshots: readonly JoinedSnapshot[];
  /** Leaves other people's lines out. */
  noOther?: boolean;
  noClickVerbs?: boolean;
  /** Whether a new line of the person's has a named surface decided again. */
  resend?: boolean;
  /** The head gives way so that a span's text stays this short. The lines are never cut. */
  cap?: number;
}

export interface SentStats {
  authored_spans: number;
  resent_spans: number;
  lines: number;
  verbs: number;
}

export interface JoinedEvidence {
  readonly stats: SentStats;
  resendDue(span: EvidenceSpan): boolean;
  typedIn(span: EvidenceSpan): boolean;
  stamp(batch: readonly EvidenceSpan[], now: number): void;
  /** Marks the lines of these spans of the last stamp as sent, and answers them. */
  noteSent(spanIds: ReadonlySet<string>): JoinedLine[];
}

/** Hands joined lines to the spans of labeling calls, each line once. Its only state is the lines' `sent`. */
export function createDeltaEvidence(options: DeltaEvidenceOptions): JoinedEvidence {
  const { noOther = false, noClickVerbs = false, resend = true, cap } = options;
  const linesBySurface = groupBy(options.deltas, (line) => line.surface_identity);
  const snapshotsBySurface = groupBy(options.snapshots, (snapshot) => snapshot.surface_identity);
  const stats: SentStats = { authored_spans: 0, resent_spans: 0, lines: 0, verbs: 0 };
  let hosted = new Map<EvidenceSpan, JoinedLine[]>();

  const unsentOn = (surface: string) => linesBySurface.get(surface)?.filter((line) => !line.sent) ?? [];
  const shownOf = (lines: JoinedLine[]) => (noOther ? lines.filter((line) => line.you) : lines);
  const hasVerb = (line: JoinedLine) => !noClickVerbs && line.verb !== null;

  function render(line: JoinedLine): string {
    if (!line.you) return `other: ${cutText(line.text, OTHER_CLIP)}`;
    return hasVerb(line) ? `you: ${line.verb} ${JSON.stringify(line.text)}` : `you: ${line.text}`;
  }

  function viewOf(span: EvidenceSpan): string {
    let latest: JoinedSnapshot | undefined;
    for (const snapshot of snapshotsBySurface.get(span.surface_identity) ?? []) {
      if (snapshot.t <= span.last_active_at && (!latest || snapshot.t > latest.t)) latest = snapshot;
    }
    return latest?.text || span.surface_text || '';
  }

  function textOf(span: EvidenceSpan, lines: JoinedLine[]): string | null {
    const block = shownOf(lines).map(render).join('\n');
    if (!block) return null;
    const room = cap === undefined ? SNAPSHOT_HEAD : Math.max(0, cap - block.length - HEAD_GAP.length);
    // The model has seen the view of a span that is sent again.
    const head = span._resend ? '' : cutText(viewOf(span), Math.min(room, SNAPSHOT_HEAD));
    return head ? head + HEAD_GAP + block : block;
  }

  return {
    stats,
    resendDue: (span) =>
      resend &&
      unsentOn(span.surface_identity).some(
        (line) => line.you && (line.span_id === span.span_id || line.t <= span.last_active_at),
      ),
    typedIn: (span) =>
      unsentOn(span.surface_identity).some((line) => line.you && line.span_id === span.span_id),

    stamp(batch, now) {
      hosted = new Map();
      for (const [surface, spans] of groupBy(batch, (span) => span.surface_identity)) {
        spans.sort((a, b) => a.last_active_at - b.last_active_at);
        for (const [host, lines] of groupBy(unsentOn(surface), (line) => hostAmong(spans, line, now))) {
          if (host) hosted.set(host, lines);
        }
      }
      for (const span of batch) {
        const lines = hosted.get(span) ?? [];
        span._deltaText = textOf(span, lines);
        span._deltaYou = lines.some((line) => line.you);
      }
    },

    noteSent(spanIds) {
      const carried = [...hosted].filter(([span]) => spanIds.has(span.span_id));
      hosted = new Map();
      for (const [span, lines] of carried) {
        for (const line of lines) line.sent = true;
        if (!span._deltaText) continue;
        stats.lines += shownOf(lines).length;
        stats.verbs += lines.filter(hasVerb).length;
        if (span._deltaYou) stats.authored_spans += 1;
        if (span._resend) stats.resent_spans += 1;
      }
      return carried.flatMap(([, lines]) => lines);
    },
  };
}

/** Which of a surface's spans, given in the order of their ends, carries a line. A line from the future waits. */
function hostAmong(spans: readonly EvidenceSpan[], line: JoinedLine, now: number): EvidenceSpan | undefined {
  const own = spans.find((span) => span.span_id === line.span_id);
  if (own || line.t > now) return own;
  return spans.find((span) => span.last_active_at >= line.t) ?? spans.at(-1);
}
