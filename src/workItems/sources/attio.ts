import { cutText, isRecord, listOf, recordOf } from '@workmosaic/shared';
import { attioWebBase, vendorMcpUrl } from '../../utils/appConfig.ts';
import type { Ticket } from '../ticket.ts';
import type { SignInAuth, SourceAdapter, ToolCaller } from './adapter.ts';
import { parseToon } from './parseToon.ts';
import { flatten, idOf, NAME_CAP, readPages, requireList, TITLE_CAP, timeOf } from './vendorData.ts';

const KEY_FALLBACK_CHARS = 32;
/** The vendor's server refuses larger pages. */
const PAGE_SIZE = 10;

export const attio: SourceAdapter<ToolCaller, SignInAuth> = {
  id: 'attio',
  displayName: 'Attio',
  populatedTitleWords: 3,

  get auth(): SignInAuth {
    return { mode: 'signin', url: vendorMcpUrl('attio') };
  },

  /** The workspace gets the person's member id as its `id`, because the query for tasks needs it and knows no "me". */
  async listWorkspaces(client) {
    const me = readResult(await client.callTool('whoami', {}));
    const id = idOf(me.workspace_member_id) || idOf(recordOf(me.workspace_member).id);
    if (!id) throw new Error('no_member_id');
    return [{ id, name: flatten(me.workspace_name, NAME_CAP) || 'Attio', url: attioWebBase() }];
  },

  /** Open tasks only: a finished one doesn't say when it was finished, so it could never age out. */
  async listItems(client, workspace) {
    if (!workspace?.id) throw new Error('no_workspace');
    return readPages<number>(async (offset = 0) => {
      const answer = readResult(
        await client.callTool('list-tasks', {
          assignee_workspace_member_id: workspace.id,
          is_completed: false,
          limit: PAGE_SIZE,
          offset,
          sort_by: 'created_at',
          sort_direction: 'desc',
        }),
      );
      return {
        items: requireList(answer, answer.tasks).map(normalizeTask),
        next: answer.has_more === true ? offset + PAGE_SIZE : undefined,
      };
    });
  },
};

function readResult(result: unknown): Record<string, unknown> {
  return isRecord(result) ? result : parseToon(result);
}

/** A task has no title or key of its own, so its text serves as both: nobody could look up an invented key. */
function normalizeTask(task: unknown): Ticket | null {
  if (!isRecord(task)) return null;
  const [id, text] = [idOf(task.task_id), flatten(task.content, TITLE_CAP)];
  if (!id || !text) return null;
  const isCompleted = task.is_completed === true;
  const [assignee] = listOf(task.assignees);
  return {
    ref: `attio:task:${id}`,
    key: cutText(text, KEY_FALLBACK_CHARS),
    url: `${attioWebBase()}/tasks/${id}`,
    title: text,
    digest: '',
    status: isCompleted ? 'Completed' : 'Open',
    status_cat: isCompleted ? 'done' : null,
    assignee: assignee
      ? { id: idOf(isRecord(assignee) ? assignee.workspace_member_id : assignee), name: '' }
      : null,
    parent_key: null,
    updated_at: timeOf(task.created_at) ?? 0,
    resolved_at: null,
  };
}
