import {
  isScrollSurface,
  isStaticFeed,
  SCROLLING_TITLE_PREFIX,
  surfaceKey,
  TASK_INFERENCE_CONFIG,
} from '@workmosaic/shared';
import { boundSurfaceOf } from '../spanIdentity.ts';
import { assignClusteredSpans } from '../taskEventsWriter.ts';
import { awaitLabeling } from './backlog.ts';
import { type Engine, log, type ScrollAccumulator } from './engine.ts';
import type { Span } from './span.ts';
import { appendAttributions, pushLabeledSpans } from './tail.ts';

const { SCROLL_MIN_ACTIVE_SEC, SCROLL_MIN_DISTINCT_URLS, TIMELINE_IDLE_BREAK_SEC } = TASK_INFERENCE_CONFIG;

/** How feeds call themselves, by host without "www.". */
const SCROLL_HOST_LABELS: Readonly<Record<string, string>> = {
  'youtube.com': 'YouTube',
  'reddit.com': 'Reddit',
  'tiktok.com': 'TikTok',
  'x.com': 'X',
  'twitter.com': 'Twitter',
  'instagram.com': 'Instagram',
  'facebook.com': 'Facebook',
  'linkedin.com': 'LinkedIn',
};

export function scrollHostLabel(host: string): string {
  if (Object.hasOwn(SCROLL_HOST_LABELS, host)) return SCROLL_HOST_LABELS[host];
  const name = host.split('.', 1)[0] || host;
  return name.charAt(0).toUpperCase() + name.slice(1);
}

export function isScrollSpan(span: Span): boolean {
  return isFeed(span, isScrollSurface);
}

/** A feed that never leaves its one address: time there is scrolling, however long it lasts. */
export function isStaticFeedSpan(span: Span): boolean {
  return isFeed(span, isStaticFeed);
}

function isFeed(span: Span, test: (hostKey: string, path: string) => boolean): boolean {
  if (span.surface_type !== 'web' || !URL.canParse(span.surface_identity)) return false;
  return test(surfaceKey(span), new URL(span.surface_identity).pathname || '/');
}

export function accrueScrollSpan(engine: Engine, host: string, span: Span, staticFeed: boolean): void {
  const bout = engine.scrollAccum.get(host) ?? {
    active_seconds: 0,
    urls: new Set(),
    spans: [],
    static: false,
    last_accrued_at: 0,
  };
  bout.active_seconds += span.active_seconds;
  bout.urls.add(span.surface_identity);
  bout.spans.push(span);
  bout.static ||= staticFeed;
  bout.last_accrued_at = engine.now();
  if (scrollBoutCrossed(bout)) {
    engine.scrollAccum.delete(host);
    flushScrollBout(engine, host, bout);
  } else {
    engine.scrollAccum.set(host, bout);
  }
}

function scrollBoutCrossed(bout: ScrollAccumulator): boolean {
  return (
    bout.active_seconds >= SCROLL_MIN_ACTIVE_SEC &&
    (bout.static || bout.urls.size >= SCROLL_MIN_DISTINCT_URLS)
  );
}

/** Names a bout by its feed, without asking the model. Bouts on one feed continue one session. */
function flushScrollBout(engine: Engine, host: string, bout: ScrollAccumulator): void {
  const { surfaceTaskMap } = engine;
  const label = SCROLLING_TITLE_PREFIX + scrollHostLabel(host);
  const { labeledSpans, attributions } = assignClusteredSpans({
    tasks: [
      { label, continuation_of: label, span_ids: bout.spans.map((span) => span.span_id), kind: 'scroll' },
    ],
    spansById: new Map(bout.spans.map((span) => [span.span_id, span])),
    surfaceTaskMap,
    now: engine.now(),
    platform: engine.platform,
    bindingIdentity: boundSurfaceOf,
  });
  pushLabeledSpans(engine, labeledSpans);
  appendAttributions(engine, attributions);
  log(engine, 'scroll_bout', {
    host,
    label,
    n_spans: bout.spans.length,
    n_urls: bout.urls.size,
    active_seconds: Math.round(bout.active_seconds),
  });
}

/**
 * Ends the bouts that nobody went on with, or all of them. What never became a bout goes to the backlog: held any
 * longer, a single short look at a feed would keep the whole day from settling.
 */
export function drainScrollAccum(engine: Engine, { all = false }: { all?: boolean } = {}): void {
  for (const [host, bout] of [...engine.scrollAccum]) {
    if (!all && engine.now() - bout.last_accrued_at < TIMELINE_IDLE_BREAK_SEC * 1000) continue;
    engine.scrollAccum.delete(host);
    if (scrollBoutCrossed(bout)) {
      flushScrollBout(engine, host, bout);
      continue;
    }
    for (const span of bout.spans) awaitLabeling(engine, span);
    log(engine, 'scroll_bout_drained', {
      host,
      n_spans: bout.spans.length,
      active_seconds: Math.round(bout.active_seconds),
      reason: all ? 'day_rollover' : 'abandoned',
    });
  }
}
