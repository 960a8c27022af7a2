import { isRecord, listOf, recordOf, textOf } from '@workmosaic/shared';
import type { Workspace } from '../../bridge/channels/workItems.ts';
import { vendorMcpUrl } from '../../utils/appConfig.ts';
import { needsReconnect } from '../signIn/signInErrors.ts';
import type { StatusCategory, Ticket } from '../ticket.ts';
import type { SignInAuth, SourceAdapter, ToolCaller } from './adapter.ts';
import {
  DIGEST_CHARS,
  DONE_KEEP_DAYS,
  flatten,
  idOf,
  NAME_CAP,
  requireList,
  ShortAnswer,
  STATUS_CAP,
  SYNC_MAX_ITEMS,
  TITLE_CAP,
  throwIfFailure,
  timeOf,
} from './vendorData.ts';

const PAGE_SIZE = 100;
/** The server may send no more than five issues a call. */
const MAX_CALLS = SYNC_MAX_ITEMS / 5;
const FIELDS = [
  'summary',
  'description',
  'status',
  'assignee',
  'resolutiondate',
  'parent',
  'updated',
  'project',
];
const STATUS_CAT = new Map<unknown, StatusCategory>([
  ['new', 'todo'],
  ['indeterminate', 'in_progress'],
  ['done', 'done'],
]);
/** A space is put after these nodes, or their last word would run into the next one. */
const SEPARATING_NODES = ['paragraph', 'heading', 'listItem', 'codeBlock', 'blockquote', 'hardBreak'];

export const jira: SourceAdapter<ToolCaller, SignInAuth> = {
  id: 'jira',
  displayName: 'Jira',

  get auth(): SignInAuth {
    return { mode: 'signin', url: vendorMcpUrl('jira') };
  },

  /** An earlier server lists a site once for each of its products; here it comes once. */
  async listWorkspaces(client) {
    const answer = dataOf(await client.callTool('getAccessibleAtlassianResources', {}));
    const sites = new Map<string, Workspace>();
    for (const site of requireList(answer, isRecord(answer) ? answer.resources : answer).map(recordOf)) {
      const [id, url] = [textOf(site.id) || textOf(site.cloudId), textOf(site.url)];
      const name = flatten(site.name, NAME_CAP) || (URL.canParse(url) ? new URL(url).hostname : id);
      if (id && !sites.has(id)) sites.set(id, { id, name, url });
    }
    return [...sites.values()];
  },

  async listItems(client, workspace) {
    if (!workspace?.id) throw new Error('no_workspace');
    /** By the issue's id; null where the issue gives no item. */
    const held = new Map<string, Ticket | null>();
    const itemsHeld = () => [...held.values()].filter((item) => item !== null).slice(0, SYNC_MAX_ITEMS);
    let excluded: string[] = [];
    let nextPageToken = '';
    /** Not every answer tells a count. */
    let total = 0;
    for (let calls = 0; calls < MAX_CALLS && held.size < SYNC_MAX_ITEMS; calls++) {
      const args = {
        cloudId: workspace.id,
        jql: buildJql(excluded),
        fields: FIELDS,
        view: 'full',
        maxResults: PAGE_SIZE,
        responseContentFormat: 'markdown',
        ...(nextPageToken && { nextPageToken }),
      };
      const page = await client
        .callTool('searchJiraIssuesUsingJql', args)
        .then(pageOf)
        .catch((error) => {
          // What came by now is of use, even if the server doesn't give the rest.
          if (excluded.length > 0 && !needsReconnect(error)) return null;
          throw error;
        });
      if (!page) break;
      const heldBefore = held.size;
      for (const issue of page.issues)
        held.set(idOf(recordOf(issue).id), normalizeIssue(issue, workspace.url));
      total = Math.max(total, excluded.length + page.totalCount);
      nextPageToken = page.issues.length > 0 ? page.nextPageToken : '';
      if (nextPageToken) continue;
      if (held.size >= total) return itemsHeld();
      if (held.size === heldBefore) break;
      excluded = [...held.keys()].filter((id) => /^\d+$/.test(id));
    }
    const items = itemsHeld();
    if (items.length === 0) throw new Error('bad_answer');
    if (held.size < SYNC_MAX_ITEMS) throw new ShortAnswer(items);
    return items;
  },
};

/** The server wraps its answers since its second version. */
function dataOf(answer: unknown): unknown {
  throwIfFailure(answer);
  return recordOf(answer).data ?? answer;
}

/**
 * The server has two forms of answer: a plain list with a token for the next page, and nodes with a count. The second
 * may hold a few of the issues only, and say that there are no more pages.
 */
function pageOf(given: unknown) {
  const answer = dataOf(given);
  const { issues, nextPageToken } = recordOf(answer);
  const { nodes, totalCount, pageInfo } = recordOf(issues);
  const { hasNextPage, endCursor } = recordOf(pageInfo);
  return {
    issues: requireList(answer, nodes ?? issues),
    totalCount: typeof totalCount === 'number' ? totalCount : 0,
    nextPageToken: textOf(nextPageToken) || (hasNextPage === true ? textOf(endCursor) : ''),
  };
}

function buildJql(excluded: readonly string[]): string {
  const rest = excluded.length > 0 ? ` AND id NOT IN (${excluded.join(', ')})` : '';
  return `assignee = currentUser() AND (statusCategory != Done OR resolved >= -${DONE_KEEP_DAYS}d)${rest} ORDER BY updated DESC`;
}

function normalizeIssue(issue: unknown, siteUrl: string): Ticket | null {
  if (!isRecord(issue)) return null;
  const [id, key] = [idOf(issue.id), textOf(issue.key)];
  if (!id || !key) return null;
  const { summary, description, status, assignee, parent, updated, resolutiondate } = recordOf(issue.fields);
  const { name, statusCategory } = recordOf(status);
  return {
    ref: `jira:${id}`,
    key,
    url: siteUrl ? `${siteUrl.replace(/\/+$/, '')}/browse/${key}` : '',
    title: flatten(summary, TITLE_CAP),
    digest: flatten(textOf(description) || adfText(description), DIGEST_CHARS),
    status: flatten(name, STATUS_CAP),
    status_cat: STATUS_CAT.get(recordOf(statusCategory).key) ?? null,
    assignee: isRecord(assignee)
      ? { id: idOf(assignee.accountId), name: flatten(assignee.displayName, NAME_CAP) }
      : null,
    parent_key: textOf(recordOf(parent).key) || null,
    updated_at: timeOf(updated) ?? 0,
    resolved_at: timeOf(resolutiondate),
  };
}

/** The plain text of a tree in the vendor's document format, which some answers carry in place of Markdown. */
function adfText(node: unknown): string {
  if (!isRecord(node)) return '';
  if (typeof node.text === 'string') return node.text;
  const text = listOf(node.content).map(adfText).join('');
  return SEPARATING_NODES.includes(textOf(node.type)) ? `${text} ` : text;
}
