import { cutText, holdsVisit, isPoolTitle, parseWindowEnd, surfaceKey } from '@workmosaic/shared';
import type { ActivityItem, TaskEventRow } from '../bridge/storeRows.ts';
import type { Span } from './spanStore.ts';

export const URL_CAP = 300;
export const TITLE_CAP = 200;

/** What tells a row's spans from those of its neighbours. */
export type BlockRowWindow = Pick<
  TaskEventRow,
  'occurred_at' | 'inference_window' | 'title' | 'session_id' | 'surfaces'
>;

export type Attributions = ReadonlyMap<string, string>;

/** The spans that belong to a row, longest first. None belongs to two neighbours. */
export function selectBlockSpans({
  row,
  candidates,
  attributions,
}: {
  row: BlockRowWindow;
  candidates: readonly Span[];
  attributions: Attributions;
}): { picked: Span[]; usedFallback: boolean } {
  const start = Date.parse(row.occurred_at);
  const end = parseWindowEnd(row);
  const inWindow =
    Number.isNaN(start) || end === null
      ? candidates
      : candidates.filter((span) => holdsVisit({ start, end }, span));
  const surfaces = new Set(row.surfaces ?? []);
  const onSurfaces = () => inWindow.filter((span) => span.surface_identity && surfaces.has(surfaceKey(span)));

  // A pool has no session: its surfaces are all that keeps it from its neighbours' spans.
  if (isPoolTitle(row.title)) return { picked: longestFirst(onSurfaces()), usedFallback: false };
  const ofSession = inWindow.filter(
    ({ span_id }) => attributions.has(span_id) && attributions.get(span_id) === row.session_id,
  );
  if (ofSession.length > 0) return { picked: longestFirst(ofSession), usedFallback: false };
  return { picked: longestFirst(onSurfaces()), usedFallback: true };
}

function longestFirst(spans: readonly Span[]): Span[] {
  return spans.toSorted((a, b) => (b.active_seconds ?? 0) - (a.active_seconds ?? 0));
}

/** The pages and windows of some spans with the time on each, longest first. */
export const buildActivity = (picked: readonly Span[]): ActivityItem[] =>
  joinActivity(picked.map(toActivityItem));

/** Each page and window once, with all the time on it, longest first. */
export function joinActivity(visited: readonly ActivityItem[]): ActivityItem[] {
  const items = new Map<string, ActivityItem>();
  for (const item of visited) {
    // Neither a name nor a title holds the separator, and a page is never an application.
    const key = [item.url === undefined ? 'app' : 'web', item.url ?? item.app, item.title].join('\u0001');
    const known = items.get(key);
    if (known) {
      known.seconds += item.seconds;
      if (known.browser !== item.browser) delete known.browser;
    } else items.set(key, { ...item });
  }
  return [...items.values()].sort((a, b) => b.seconds - a.seconds);
}

function toActivityItem(span: Span): ActivityItem {
  const title = cutText(span.convo_title || span.surface_title || '', TITLE_CAP);
  const seconds = Math.round(span.active_seconds ?? 0);
  const identity = span.surface_identity ?? '';
  if (span.surface_type === 'web') {
    return { url: identity.slice(0, URL_CAP), ...(span.app && { browser: span.app }), title, seconds };
  }
  const app = span.app || identity.replace(/^app:/, '').split('#', 1)[0];
  return { app, title, seconds };
}
