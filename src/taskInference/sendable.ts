import {
  activeSecondsOf,
  listOf,
  MIXED_POOL_TITLE,
  type Settings,
  shownTitle,
  storedSurfaceKey,
  sumOf,
  textOf,
} from '@workmosaic/shared';
import type { ActivityItem, TaskEventRow } from '../bridge/storeRows.ts';
import { appForCallKey } from '../sensing/index.ts';
import { artifactKey, type EvidenceItem, primaryItem } from '../stats/index.ts';
import { exclusionsIn, isExcluded, type Place } from './engine/exclusions.ts';
import { isOcrEligibleApp } from './screenText/ocrTextPacker.ts';
import { isCodingHostApp, isLlmChatApp } from './spanIdentity.ts';
import { appTitleFloor, hasExtractedAppText } from './surfaceEvidence.ts';
import type { DeltaRow } from './typedLines/deltaRow.ts';

/** What the rules read of a visit, be it one of the engine's or one of the ledger's. */
export interface RecordedVisit {
  surface_type: 'web' | 'app';
  surface_identity: string;
  app: string;
  surface_title: string | null;
  surface_text: string | null;
  agent_session_key?: string;
  asked_in?: string[];
  convo_title?: string | null;
  _deltaText?: string | null;
  _deltaYou?: boolean;
}

/** What may leave of the timeline. */
export interface LeavingRows {
  /** A row without its excluded places; null where it has no others. */
  timelineRow(row: TaskEventRow): TaskEventRow | null;
  /** Whether nothing of a row is withheld, be it a place or its name. */
  isWhole(row: TaskEventRow): boolean;
}

const READINGS = ['read_coding_agent_history', 'read_app_text_content', 'read_screen_text'] as const;
type Reading = (typeof READINGS)[number];

/** The sites of video calls that are held in a browser, by the first part of the call's key. */
const CALL_SITES: Readonly<Record<string, string>> = { meet: 'meet.google.com', zoom: 'zoom.us' };

const sitesOf = (activity: readonly ActivityItem[] | null) =>
  new Set(activity?.flatMap(({ url }) => (url ? [storedSurfaceKey(url)] : [])));

const secondsOf = (activity: readonly ActivityItem[] | null) =>
  sumOf(activity ?? [], ({ seconds }) => seconds);

/** Applications whose windows don't name their conversations: a title that one of them has was read in its text. */
const namesOnlyItself = (app: string) => isLlmChatApp(app) || /^whatsapp\.root$/i.test(app);

/**
 * What of the recorded history may leave the computer now. Everything was read with the person's consent, and stays
 * on the computer; what they have switched off or excluded since is sent no more. Every sender of history asks here,
 * at the moment of sending, and nothing else decides it.
 */
export class Sendable {
  readonly #settings: () => Partial<Settings>;
  readonly #platform: string;

  constructor(settings: () => Partial<Settings>, platform: string) {
    this.#settings = settings;
    this.#platform = platform;
  }

  /** Changes whenever an answer of this class may change, so that a sender who takes minutes can tell. */
  get version(): string {
    const settings = this.#settings();
    const readings = [...READINGS, 'read_git_history' as const].map((key) => settings[key]);
    return JSON.stringify([readings, exclusionsIn(settings)]);
  }

  /** A surface's identity, or what a timeline row keeps of it. */
  isExcludedSurface(surface: string): boolean {
    return this.#isExcluded({ address: surface });
  }

  isExcludedCall(callKey: string): boolean {
    const site = CALL_SITES[callKey.split(':', 1)[0]];
    return this.isExcludedSurface(site ?? `app:${appForCallKey(callKey)}`);
  }

  /** The visit without what was read on it by a reading that is off now, or quotes an excluded place; null in one. */
  visit<Visit extends RecordedVisit>(visit: Visit): Visit | null {
    if (this.#isExcludedVisit(visit)) return null;
    if (this.#mayTellText(visit)) return visit;
    const surface_text = appTitleFloor(visit.app, visit.surface_title);
    return { ...visit, surface_text, convo_title: null, _deltaText: null, _deltaYou: false };
  }

  /**
   * The task sessions whose description stays here: it was made of all that their visits held, and may quote what is
   * withheld of one.
   */
  quotingSessions(
    visits: Iterable<RecordedVisit & { span_id: string }>,
    sessions: ReadonlyMap<string, string>,
  ) {
    const quoting = new Set<string | null | undefined>();
    for (const visit of visits) {
      const session = sessions.get(visit.span_id);
      if (session && !quoting.has(session) && !this.#isWhole(visit)) quoting.add(session);
    }
    return quoting;
  }

  /** A line that the engine logged names the places that it is about, and perhaps a conversation there. */
  loggedLine(line: Readonly<Record<string, unknown>>): boolean {
    const { app, convo, url, surface_identity, from, to, key, surfaces, hosts } = line;
    const conversation = convo ? `app:${textOf(app)}#convo:${convo}` : '';
    const listed = [...listOf(surfaces), ...listOf(hosts)];
    const places = [conversation, ...[url, surface_identity, from, to, ...listed].map(textOf)];
    const apps = [textOf(app), appForCallKey(key) ?? ''];
    return !(
      apps.some((app) => this.#isExcluded({ app })) ||
      places.some(
        (place) => this.isExcludedSurface(place) || this.#hidesTitle(/^app:(.*?)#convo:/.exec(place)?.[1]),
      )
    );
  }

  /** Lines of windows come from their text; those of pages come from the extension, which has no switch here. */
  typedRow({ read, app, surface_identity }: Pick<DeltaRow, 'read' | 'app' | 'surface_identity'>): boolean {
    const mayRead = read === 'web' || this.#isOn('read_app_text_content');
    return mayRead && !this.#isExcluded({ app, address: surface_identity });
  }

  /**
   * Judges rows of some days, of which it gets them all: a task that was done mostly at excluded places on a day has its
   * name from there, and no other stretch of it on that day tells it.
   */
  ofDays(days: readonly TaskEventRow[]): LeavingRows {
    const taskOf = ({ local_date, title }: TaskEventRow) => `${local_date} ${shownTitle(title)}`;
    const tasks = new Map<string, { leftSec: number; allSec: number }>();
    for (const row of days) {
      const task = tasks.get(taskOf(row)) ?? { leftSec: 0, allSec: 0 };
      const { leftSec, allSec } = this.#secondsOf(row);
      tasks.set(taskOf(row), { leftSec: task.leftSec + leftSec, allSec: task.allSec + allSec });
    }
    const isNameTold = (row: TaskEventRow) => {
      const { leftSec, allSec } = tasks.get(taskOf(row)) ?? this.#secondsOf(row);
      return row.title === MIXED_POOL_TITLE || leftSec === allSec || leftSec * 2 > allSec;
    };
    return {
      timelineRow: (row) => this.#timelineRow(row, isNameTold(row)),
      isWhole: (row) => this.#hasAllPlaces(row, this.sharedRow(row)) && isNameTold(row),
    };
  }

  /** The time that a row has at places that may be told of. Where it doesn't tell them apart, one excluded counts as all. */
  #secondsOf(row: TaskEventRow): { leftSec: number; allSec: number } {
    const leaving = this.sharedRow(row);
    if (row.activity) return { leftSec: secondsOf(leaving.activity), allSec: secondsOf(row.activity) };
    const allSec = activeSecondsOf(row);
    return { leftSec: this.#hasAllPlaces(row, leaving) ? allSec : 0, allSec };
  }

  #hasAllPlaces(row: TaskEventRow, leaving: TaskEventRow): boolean {
    return (
      leaving.surfaces?.length === row.surfaces?.length && leaving.activity?.length === row.activity?.length
    );
  }

  /** Without its own name, a row goes by that of the place where most of the rest was done. */
  #timelineRow(row: TaskEventRow, isNameTold: boolean): TaskEventRow | null {
    const leaving = this.sharedRow(row);
    const isNothingLeft = [
      [row.surfaces, leaving.surfaces],
      [row.activity, leaving.activity],
    ].some(([all, rest]) => all?.length && rest?.length === 0);
    const activity = leaving.activity?.map((item) =>
      this.#hidesTitle(item.app) ? { ...item, title: '' } : item,
    );
    if (isNothingLeft) return null;
    const title = isNameTold ? leaving.title : artifactKey(primaryItem(leaving.activity))?.source;
    return { ...leaving, title: title ?? MIXED_POOL_TITLE, activity: activity ?? null };
  }

  /** Something that got done; null where some of its evidence may not leave, for its title may tell of any of it. */
  doneEntry<Entry extends { evidence: EvidenceItem[] }>(entry: Entry): Entry | null {
    return entry.evidence.every((item) => this.#evidence(item)) ? entry : null;
  }

  /** A row that has left before: its time stays with whoever got it, and so does all but its excluded places. */
  sharedRow(row: TaskEventRow): TaskEventRow {
    const activity =
      row.activity?.filter(
        ({ app, url, browser }) => !this.#isExcluded({ app: app ?? browser, address: url }),
      ) ?? null;
    // A row names the sites of its pages, and not the browsers in which they were open.
    const [visited, leaving] = [sitesOf(row.activity), sitesOf(activity)];
    const isLeaving = (surface: string) =>
      !this.isExcludedSurface(surface) && (leaving.has(surface) || !visited.has(surface));
    return {
      ...row,
      title: shownTitle(row.title),
      surfaces: row.surfaces?.filter(isLeaving) ?? null,
      activity,
    };
  }

  /** An entry that has left before, without its excluded places. */
  sharedEntry<Entry extends { evidence: EvidenceItem[] }>(entry: Entry): Entry {
    return { ...entry, evidence: entry.evidence.filter((item) => !this.#isExcludedEvidence(item)) };
  }

  #isWhole(visit: RecordedVisit): boolean {
    if (this.#isExcludedVisit(visit)) return false;
    return this.#mayTellText(visit) || !hasExtractedAppText(visit);
  }

  #mayTellText(visit: RecordedVisit): boolean {
    if (visit.surface_type === 'web') return true;
    const quotesExcluded = visit.asked_in?.some((app) => this.#isExcluded({ app }));
    return this.#isOn(this.#readingOf(visit)) && !quotesExcluded;
  }

  #evidence(item: EvidenceItem): boolean {
    const { kind, surface_type, app } = item;
    if (kind === 'push') return this.#settings().read_git_history === true;
    if (this.#isExcludedEvidence(item)) return false;
    if (surface_type !== 'app' || kind === 'meeting') return true;
    const isPrompt = isCodingHostApp(app, this.#platform);
    return this.#isOn(isPrompt ? 'read_coding_agent_history' : 'read_app_text_content');
  }

  #isExcludedEvidence({ surface_identity, app }: EvidenceItem): boolean {
    return this.#isExcluded({ app, address: surface_identity });
  }

  #isExcludedVisit({ surface_identity, app }: RecordedVisit): boolean {
    return this.#isExcluded({ app, address: surface_identity });
  }

  #isExcluded(place: Place): boolean {
    return isExcluded(this.#settings(), place);
  }

  /** Each application is read in one way only. */
  #readingOf({ app, agent_session_key }: RecordedVisit): Reading {
    if (agent_session_key || isCodingHostApp(app, this.#platform)) return 'read_coding_agent_history';
    return this.#platform === 'darwin' && isOcrEligibleApp(app)
      ? 'read_screen_text'
      : 'read_app_text_content';
  }

  #hidesTitle(app: string | undefined): boolean {
    return app !== undefined && namesOnlyItself(app) && !this.#isOn('read_app_text_content');
  }

  #isOn(reading: Reading): boolean {
    const setting = this.#settings()[reading];
    return reading === 'read_coding_agent_history' ? setting !== false : setting === true;
  }
}
