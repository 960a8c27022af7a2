import { cutText, surfaceKey } from '@workmosaic/shared';
import { appForCallKey, callIdentity, isCallHostSpan, meetingSurface } from '../../sensing/index.ts';
import type { LabelingArtifact } from '../inferTaskClient.ts';
import { carriesArtifactEvidence, hasExtractedAppText } from '../surfaceEvidence.ts';
import { callTitle } from './calls.ts';
import { totalSeconds } from './engine.ts';
import type { Span } from './span.ts';

const CALL_ARTIFACT_MAX_ITEMS = 8;
const CALL_ARTIFACT_TEXT_CAP = 500;

export interface CallGroup {
  key: string;
  members: Span[];
}

/**
 * Turns a batch into what the model reads, in the order of the visits: one artifact a span, and one for a whole call,
 * where its first member stood. The groups tell afterwards which spans a call's artifact stood for.
 */
export function foldCallArtifacts(
  batch: readonly Span[],
  contentIds: ReadonlySet<string>,
  windowStart: number,
): { artifacts: LabelingArtifact[]; callGroups: Map<string, CallGroup> } {
  const callGroups = new Map<string, CallGroup>();
  const items: (Span | CallGroup)[] = [];
  for (const span of batch) {
    if (!span.call_key) {
      items.push(span);
      continue;
    }
    const id = callIdentity(span.call_key);
    let group = callGroups.get(id);
    if (!group) {
      group = { key: span.call_key, members: [] };
      callGroups.set(id, group);
      items.push(group);
    }
    group.members.push(span);
  }
  const artifacts = items.map((item) =>
    'members' in item
      ? callArtifact(item, windowStart)
      : spanToArtifact(item, contentIds.has(item.span_id), windowStart),
  );
  return { artifacts, callGroups };
}

function spanToArtifact(
  span: Span,
  includeContent = true,
  windowStart: number | null = null,
): LabelingArtifact {
  const isAgentSpan = span.surface_type === 'app' && Boolean(span.agent_session_key);
  // What was asked of an agent names the work; its window may still show the title of the last one.
  const hidesTitle = isAgentSpan && includeContent && hasExtractedAppText(span);
  const evidence = span._deltaText || (carriesArtifactEvidence(span) ? span.surface_text : null);
  return {
    span_id: span.span_id,
    app: span.app || (span.surface_type === 'app' ? surfaceKey(span).replace(/^app:/, '') : 'web'),
    title: hidesTitle ? '' : span.convo_title || span.surface_title || '',
    active_seconds: Math.round(span.active_seconds),
    ...minuteOf(span.first_opened_at, windowStart),
    ...(span.surface_type === 'web' ? { url: span.surface_identity } : {}),
    ...(includeContent && evidence ? { surface_text: evidence } : {}),
  };
}

function callArtifact({ key, members }: CallGroup, windowStart: number | null): LabelingArtifact {
  const hosts = members.filter((span) => isCallHostSpan(span, key));
  const url = meetingSurface(hosts[0]?.surface_identity)?.url;
  const secondsByName = new Map<string, number>();
  for (const span of members) {
    if (hosts.includes(span)) continue;
    const name = span.convo_title || span.surface_title || surfaceKey(span);
    secondsByName.set(name, (secondsByName.get(name) ?? 0) + span.active_seconds);
  }
  return {
    span_id: callIdentity(key),
    app: appForCallKey(key) ?? 'app',
    title: callTitle(hosts),
    call: true,
    active_seconds: Math.round(totalSeconds(members)),
    ...minuteOf(Math.min(...members.map((span) => span.first_opened_at)), windowStart),
    ...(url ? { url } : {}),
    surface_text: cutText(describeShown(secondsByName), CALL_ARTIFACT_TEXT_CAP),
  };
}

function describeShown(secondsByName: ReadonlyMap<string, number>): string {
  if (secondsByName.size === 0) return 'On the call the whole time';
  const items = [...secondsByName]
    .sort(([, a], [, b]) => b - a)
    .slice(0, CALL_ARTIFACT_MAX_ITEMS)
    .map(([name, seconds]) => `${name} (${shortDuration(seconds)})`);
  return `Shown or consulted during the call: ${items.join('; ')}`;
}

function shortDuration(seconds: number): string {
  return seconds < 60 ? `${Math.round(seconds)}s` : `${Math.round(seconds / 6) / 10}min`;
}

function minuteOf(openedAt: number, windowStart: number | null): { at_minute?: number } {
  if (windowStart === null || !Number.isFinite(openedAt)) return {};
  return { at_minute: Math.max(0, Math.round((openedAt - windowStart) / 6000) / 10) };
}
