import { literalPattern, withoutWww } from '@workmosaic/shared';
import type { EvidenceItem } from '../../bridge/channels/finishedDays.ts';
import { desktopApi } from '../desktopApi.ts';
import { appDisplayName } from '../surfaces/index.ts';
import {
  DONE_AI_APPS,
  DONE_AI_HOSTS,
  DONE_DOC_APPS,
  DONE_DOC_HOSTS,
  DONE_SENT_APPS,
  DONE_SENT_HOSTS,
  type DoneKind,
  MET_TITLE_PATTERN,
  SENT_TITLE_PATTERN,
} from './kinds.ts';

export type { EvidenceItem };

export interface DonePlace {
  key: string;
  label: string;
  /** The web host, or the application's name. */
  where: string;
  domain: string | null;
  app: string | null;
  open: { url: string } | { app: string } | null;
}

export function urlHost(url: string | null | undefined): string {
  return withoutWww(URL.parse(url ?? '')?.hostname ?? '');
}

/** A window title without its counter of unread things and without the application's name behind it. */
export function cleanPlaceLabel(title: string, app?: string | null): string {
  const label = title.replace(/^\(\d+\)\s*/, '').trim();
  if (!app) return label;
  const suffix = new RegExp(`\\s+-\\s+${literalPattern(app)}(?:\\s+[\\d.]+)?$`, 'i');
  return label.replace(suffix, '').trim();
}

export function donePlaceOf(item: EvidenceItem): DonePlace | null {
  if (item.kind === 'push') return pushPlace(item);
  if (!item.surface_identity) return null;
  const place =
    item.surface_type === 'web'
      ? webPlace(item, item.surface_identity)
      : appPlace(item, item.surface_identity);
  return item.kind === 'meeting' ? { ...place, open: null } : place;
}

function pushPlace({ repo, url }: EvidenceItem): DonePlace | null {
  if (!repo) return null;
  const host = urlHost(url);
  return {
    key: `push|${url || repo}`,
    label: repo,
    where: host,
    domain: host || null,
    app: null,
    open: url ? { url } : null,
  };
}

function webPlace(item: EvidenceItem, identity: string): DonePlace {
  const host = urlHost(identity);
  return {
    key: identity,
    label: cleanPlaceLabel(item.surface_title ?? '') || host || identity,
    where: host,
    domain: host || null,
    app: null,
    open: /^https?:\/\//i.test(identity) ? { url: identity } : null,
  };
}

function appPlace(item: EvidenceItem, identity: string): DonePlace {
  const app = item.app || null;
  const opened = /#(?:convo|file):(.*)$/s.exec(identity)?.[1] ?? '';
  const name = appDisplayName(app ?? '');
  return {
    key: identity,
    label: cleanPlaceLabel(opened, app) || cleanPlaceLabel(item.surface_title ?? '', app) || name,
    where: name,
    domain: null,
    app,
    open: app ? { app } : null,
  };
}

/** The places of some evidence, each once, by the earliest time at which it was used. */
export function placesOf(items: readonly EvidenceItem[]): DonePlace[] {
  const places = new Map<string, { place: DonePlace; time: string }>();
  for (const item of items) {
    const place = donePlaceOf(item);
    if (!place) continue;
    const time = item.time ?? '';
    const known = places.get(place.key);
    if (!known) {
      places.set(place.key, { place, time });
      continue;
    }
    if (time < known.time) known.time = time;
    if (!place.open) known.place.open = null;
  }
  return [...places.values()]
    .sort((a, b) => (a.time < b.time ? -1 : Number(a.time > b.time)))
    .map(({ place }) => place);
}

export async function openPlace({ open }: DonePlace): Promise<void> {
  if (!open) return;
  try {
    if ('url' in open) await desktopApi()?.openExternal(open.url);
    else await desktopApi()?.openApp(open.app);
  } catch {
    // The place may be gone; nothing else depends on its opening.
  }
}

export function donePlaceKind(item: EvidenceItem): 'push' | 'met' | 'doc' | 'sent' | 'ai' | null {
  if (item.kind === 'push') return 'push';
  if (item.kind === 'meeting') return 'met';
  if (item.kind === 'edit') return 'doc';
  const isWeb = item.surface_type === 'web';
  const name = isWeb ? urlHost(item.surface_identity) : (item.app ?? '').toLowerCase();
  if ((isWeb ? DONE_SENT_HOSTS : DONE_SENT_APPS).has(name)) return 'sent';
  if ((isWeb ? DONE_DOC_HOSTS : DONE_DOC_APPS).has(name)) return 'doc';
  if ((isWeb ? DONE_AI_HOSTS : DONE_AI_APPS).has(name)) return 'ai';
  return null;
}

/** The group of finished work: what its evidence shows, else what its title says. */
export function doneGroupOf(items: readonly EvidenceItem[], title: string): DoneKind {
  const kinds = new Set(items.map(donePlaceKind));
  if (kinds.has('push')) return 'made';
  if (kinds.has('met')) return 'met';
  if (kinds.has('sent')) return 'sent';
  if (kinds.has('doc')) return 'made';
  if (kinds.has('ai')) return 'ai';
  if (SENT_TITLE_PATTERN.test(title.trim())) return 'sent';
  return MET_TITLE_PATTERN.test(title.trim()) ? 'met' : 'other';
}
