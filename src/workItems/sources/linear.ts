import { isRecord, recordOf, textOf } from '@workmosaic/shared';
import { vendorMcpUrl } from '../../utils/appConfig.ts';
import type { StatusCategory, Ticket } from '../ticket.ts';
import type { SignInAuth, SourceAdapter, ToolCaller } from './adapter.ts';
import {
  DIGEST_CHARS,
  flatten,
  idOf,
  isOpenOrRecent,
  NAME_CAP,
  readPages,
  requireList,
  STATUS_CAP,
  TITLE_CAP,
  throwIfFailure,
  timeOf,
} from './vendorData.ts';

const WEB_BASE = 'https://linear.app';
const TOOL = 'list_issues';
const PAGE_SIZE = 50;
const BASE_ARGS = { assignee: 'me', orderBy: 'updatedAt', includeArchived: false };
/** A team's letters and a number. */
const ISSUE_KEY = /^\w+-\d+$/;
const STATUS_CAT = new Map<string, StatusCategory>([
  ['backlog', 'todo'],
  ['unstarted', 'todo'],
  ['triage', 'todo'],
  ['started', 'in_progress'],
  ['completed', 'done'],
  ['canceled', 'done'],
  ['duplicate', 'done'],
  ['cancelled', 'done'],
]);

/** The server's answers are documented only in part, so the field names of the vendor's API are read as well. */
export const linear: SourceAdapter<ToolCaller, SignInAuth> = {
  id: 'linear',
  displayName: 'Linear',

  get auth(): SignInAuth {
    return { mode: 'signin', url: vendorMcpUrl('linear') };
  },

  /** A credential reaches exactly one workspace. */
  async listWorkspaces(client) {
    const answer = recordOf(await client.callTool('get_workspace', {}));
    throwIfFailure(answer);
    const { id, name, url, urlKey } = isRecord(answer.workspace) ? answer.workspace : answer;
    return [
      {
        id: idOf(id) || 'workspace',
        name: flatten(name, NAME_CAP) || 'Linear',
        url: textOf(url) || (textOf(urlKey) ? `${WEB_BASE}/${urlKey}` : WEB_BASE),
      },
    ];
  },

  async listItems(client, _workspace, nowMs) {
    const items = await readPages<string>(async (cursor) => {
      const args = { ...BASE_ARGS, limit: PAGE_SIZE, ...(cursor && { cursor }) };
      const answer = await client.callTool(TOOL, args);
      return {
        items: requireList(answer, issuesOf(answer))
          .map(normalizeIssue)
          .map((item) => (item && isOpenOrRecent(item, nowMs) ? item : null)),
        next: cursorOf(recordOf(answer)),
      };
    });
    const keys = new Map(items.map(({ ref, key }) => [ref, key]));
    return items.map((item) => ({ ...item, parent_key: parentKeyOf(item, keys) }));
  },
};

/** A parent may be named by its id, which only its own record turns into the key that people know. */
function parentKeyOf({ parent_key }: Ticket, keys: ReadonlyMap<string, string>): string | null {
  if (!parent_key || ISSUE_KEY.test(parent_key)) return parent_key;
  return keys.get(`linear:${parent_key}`) ?? null;
}

function issuesOf(answer: unknown): unknown {
  const { issues, nodes, results, data } = recordOf(answer);
  const places = [issues, nodes, results, data].flatMap((value) => [value, recordOf(value).nodes]);
  return [answer, ...places].find(Array.isArray);
}

/** Where the next page begins stands beside the list, or in a record of its own. */
function cursorOf(answer: Record<string, unknown>): string | undefined {
  const holders = [answer, ...Object.values(answer).map(recordOf)];
  return holders
    .flatMap((holder) => [holder, recordOf(holder.pageInfo)])
    .filter(({ hasNextPage }) => hasNextPage === true)
    .flatMap(({ endCursor, cursor, nextCursor }) => [endCursor, cursor, nextCursor].map(textOf))
    .find(Boolean);
}

function normalizeIssue(issue: unknown): Ticket | null {
  if (!isRecord(issue)) return null;
  const key = idOf(issue.identifier) || idOf(issue.id);
  // The key can't be the identity, because it changes when an issue moves to another team.
  const identity = idOf(issue.uuid) || idOf(issue.id);
  if (!key || !identity) return null;
  const state = issue.state || issue.status;
  const stateType = recordOf(state).type || issue.statusType || issue.stateType;
  return {
    ref: `linear:${identity}`,
    key,
    url: textOf(issue.url),
    title: flatten(issue.title, TITLE_CAP),
    digest: flatten(issue.description, DIGEST_CHARS),
    status: flatten(isRecord(state) ? state.name : state, STATUS_CAP),
    status_cat: STATUS_CAT.get(textOf(stateType).toLowerCase()) ?? null,
    assignee: assigneeOf(issue),
    parent_key: textOf(recordOf(issue.parent).identifier) || textOf(issue.parentId) || null,
    updated_at: timeOf(issue.updatedAt) ?? 0,
    resolved_at: timeOf(issue.completedAt) ?? timeOf(issue.canceledAt),
  };
}

function assigneeOf({ assignee, assigneeId }: Record<string, unknown>): Ticket['assignee'] {
  if (isRecord(assignee)) {
    return { id: idOf(assignee.id), name: flatten(assignee.displayName || assignee.name, NAME_CAP) };
  }
  return textOf(assignee) ? { id: idOf(assigneeId), name: flatten(assignee, NAME_CAP) } : null;
}
