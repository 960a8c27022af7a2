import type { Outcome } from '@workmosaic/shared';
import { toast } from 'sonner';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { showSaveFailure } from '../settings/index.ts';
import { MIXED_TITLE, type TimelineBlock } from '../timeline/index.ts';

/**
 * Corrections of the timeline. None ever fails into the page: false means that everything stays as it was, and that the
 * person was told.
 */

const showReservedName = () =>
  void toast.error('Workmosaic uses that name itself. Choose another one.', { id: 'save-failed' });

async function succeeds(request: Promise<Outcome> | undefined): Promise<boolean> {
  try {
    const answer = await request;
    if (answer?.success) return true;
    if (answer?.error === 'reserved_title') showReservedName();
    else showSaveFailure();
    return false;
  } catch {
    showSaveFailure();
    return false;
  }
}

/** A typed name as it is stored. */
export const cleanName = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** The ids of the rows that get the new name when the person renames the task `title` of a block: only final ones. */
export const renameTargets = (block: TimelineBlock, title: string): string[] =>
  block.events
    .filter((row) => row.id && row.title === title && row.settled !== 0 && row.source === 'inferred')
    .map((row) => row.id);

export async function renameRows(ids: readonly string[], title: string): Promise<boolean> {
  if (ids.length === 0 || !(await succeeds(desktopApi()?.tasks.rename({ ids, title })))) return false;
  captureEvent('block_task_renamed', { n_rows: ids.length });
  return true;
}

/** Names a stretch of the day, and with it its rows of the task; without one, those of the task that it is about. */
export async function renameStretch(
  { localDate, index }: NonNullable<TimelineBlock['edit']>,
  name: string,
  task: string | undefined,
): Promise<boolean> {
  // A stretch of this name is drawn as if it had none, and could never be renamed again.
  if (name === MIXED_TITLE) {
    showReservedName();
    return false;
  }
  if (!(await succeeds(desktopApi()?.tasks.renameGroup({ localDate, index, name, task })))) return false;
  captureEvent('block_group_renamed');
  return true;
}

export async function deleteRows(ids: readonly string[]): Promise<boolean> {
  if (!(await succeeds(desktopApi()?.tasks.delete({ ids })))) return false;
  captureEvent('block_task_deleted', { n_rows: ids.length });
  return true;
}
