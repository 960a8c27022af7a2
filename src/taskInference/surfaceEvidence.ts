import { hasExtractor } from './appText/appTextExtractor.ts';

/** What the rules about surfaces read of a span; a missing field reads as empty. */
export interface SurfaceSpan {
  app?: string | null;
  surface_type?: string;
  surface_identity?: string;
  surface_title?: string | null;
  surface_text?: string | null;
  agent_session_key?: string | null;
}

type MaybeSpan = SurfaceSpan | null | undefined;

/** The text that every native span has, whether or not anything was read from its window. */
export function appTitleFloor(app: string, title?: string | null): string {
  return title ? `${app} — ${title}` : app;
}

/** Whether a span carries text that was really read, and not only its application and title. */
export function hasExtractedAppText(span: MaybeSpan): boolean {
  if (!span?.surface_text) return false;
  return span.surface_text !== appTitleFloor(span.app ?? '', span.surface_title);
}

/** Whether a span's identity says only where the work happened, never what it was. */
export function isBareAppIdentity(span: MaybeSpan): boolean {
  return span?.surface_type === 'app' && !(span.surface_identity ?? '').includes('#');
}

/**
 * Whether a span's text is worth sending as content. A title counts when it names the work, as a conversation's or a
 * file's does; an agent session's title only names the application.
 */
export function carriesArtifactEvidence(span: MaybeSpan): boolean {
  if (!span?.surface_text) return false;
  return hasExtractedAppText(span) || (!isBareAppIdentity(span) && !span.agent_session_key);
}

/**
 * Whether a span is on a place: an application whose content can be read and changes while its name stays, so that
 * its task has to be decided again now and then.
 */
export function isPlaceSurface(
  span: MaybeSpan,
  hasExtractorFn: (appName: string) => boolean = hasExtractor,
): boolean {
  if (span?.surface_type !== 'app') return false;
  if (span.agent_session_key || (span.surface_identity ?? '').includes('#agent:')) return false;
  return hasExtractorFn(span.app ?? '');
}
