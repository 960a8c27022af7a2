import { isReservedName, messageOf, shownTitle } from '@workmosaic/shared';
import type { EditResult } from '../bridge/channels/timeline.ts';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import type { Correction } from './profileEntries.ts';
import { type Account, signedInUser } from './signedInUser.ts';
import type { TaskEventStore } from './taskEventStore.ts';
import type { UserContextStore } from './userContextStore.ts';
import { artifactKey, primaryItem } from './workThreads.ts';

type Maybe<Service> = Service | null | undefined;
type Row = Pick<TaskEventRow, 'title' | 'session_id'>;

/** Rows that the person has given another name. */
export interface RenamedRows {
  /** As they were before. */
  rows: readonly TaskEventRow[];
  to: string;
  /** Tasks go by their session or their title. */
  isOfTask(row: Row): boolean;
  /** The rest of the task on that day keeps its name. */
  isPart: boolean;
}

/** Each getter is asked at the moment of use and answers nothing while its service is absent. */
export interface RenameDeps {
  now: () => number;
  getAuthManager(): Maybe<Pick<Account, 'getSession'>>;
  getTaskEventStore(): Maybe<Pick<TaskEventStore, 'selectByIds' | 'selectLocalDateRange' | 'renameRows'>>;
  getUserContextStore(): Maybe<Pick<UserContextStore, 'noteCorrection'>>;
  /** Hands out the command router, which tells caches and pages of a changed row. */
  getSettingsManager(): Maybe<{
    getCommandRouter(): Maybe<{ noteTaskRenamed(row: TaskEventRow): void }>;
  }>;
  /** Keeps the names of the calendar's stretches. */
  getEditRunner(): Maybe<{ followRename(userId: string, localDate: string, renamed: RenamedRows): void }>;
  /** Goes on with the day's tasks. */
  getTaskInference(): Maybe<{ followRename(localDate: string, renamed: RenamedRows): void }>;
}

/** Under this name the calendar folds quick switching; no row may bear it. */
const SCATTERED_TITLE = 'Scattered';

/** Gives final rows the person's name for them, also where the work on them goes on. */
export const renameRows = (deps: RenameDeps, edit: { ids: readonly string[]; title: string }): EditResult =>
  editResult(() => rename(deps, edit));

export function editResult(edit: () => EditResult): EditResult {
  try {
    return edit();
  } catch (error) {
    return refused(messageOf(error));
  }
}

export const refused = (error: string): EditResult => ({ success: false, error });

function rename(deps: RenameDeps, { ids, title }: { ids: readonly string[]; title: string }): EditResult {
  const store = deps.getTaskEventStore();
  const userId = signedInUser(deps.getAuthManager())?.id;
  if (!store || !userId) return refused('unavailable');
  if (isReservedName(title) || title === SCATTERED_TITLE) return refused('reserved_title');

  const rows = store.selectByIds({ userId, ids }).data;
  const result = store.renameRows({ userId, ids, title });
  if (!result.success) return refused(result.error || 'write_failed');
  const correction = result.changed > 0 ? correctionOf(rows, title, deps.now()) : null;
  if (correction) deps.getUserContextStore()?.noteCorrection(userId, correction);
  for (const day of new Set(result.changed > 0 ? rows.map((row) => row.local_date ?? '') : [])) {
    const ofDay = store.selectLocalDateRange({ userId, fromDate: day, toDate: day }).data;
    const renamed = renamedOn(
      ofDay,
      rows.filter(({ local_date }) => local_date === day),
      title,
    );
    deps.getEditRunner()?.followRename(userId, day, renamed);
    deps.getTaskInference()?.followRename(day, renamed);
  }
  // Caches and pages never read a final row again by themselves, so they are told.
  const router = deps.getSettingsManager()?.getCommandRouter();
  for (const row of store.selectByIds({ userId, ids }).data) router?.noteTaskRenamed(row);
  return { success: true, changed: result.changed };
}

function renamedOn(day: readonly TaskEventRow[], rows: readonly TaskEventRow[], to: string): RenamedRows {
  const [ids, titles, sessions] = [
    new Set(rows.map(({ id }) => id)),
    new Set(rows.map(({ title }) => shownTitle(title))),
    new Set(rows.map(({ session_id }) => session_id)),
  ];
  const isOfTask = ({ title, session_id }: Row) =>
    titles.has(shownTitle(title)) || (session_id !== null && sessions.has(session_id));
  const isPart = day.some(
    ({ id, settled, title }) =>
      settled !== 0 && !ids.has(id) && titles.has(shownTitle(title)) && shownTitle(title) !== to,
  );
  return { rows, to, isOfTask, isPart };
}

/** What the program wrote, what the person wrote in its place, and where the work happened. */
function correctionOf(before: readonly TaskEventRow[], title: string, at: number): Correction | null {
  const renamed = before.find((row) => shownTitle(row.title) !== title);
  if (!renamed) return null;
  const longest = before.reduce((best, row) =>
    (row.active_seconds ?? 0) > (best.active_seconds ?? 0) ? row : best,
  );
  return {
    from: shownTitle(renamed.title),
    to: title,
    where: placeOf(longest),
    date: renamed.local_date,
    at,
  };
}

/** The document, chat or page, or else the site or application, in which most of a row happened. */
export const placeOf = ({ activity, surfaces }: TaskEventRow): string | null =>
  artifactKey(primaryItem(activity))?.key ?? surfaces?.[0] ?? null;
