import { z } from 'zod';
import type { AddTools } from './mcpVendor.ts';
import { changedAt, finishedAt, PERSON, type Ticket } from './tickets.ts';

const WORKSPACE = 'Acme';
const MOST_NODES = 5;
const STATUS_NAMES = { todo: 'To Do', started: 'In Progress', done: 'Done' };

const asText = (text: string) => ({ content: [{ type: 'text' as const, text }] });
const asJson = (value: unknown) => asText(JSON.stringify(value));
const keyOf = ({ project, number }: Ticket) => `${project}-${number}`;

/** `next` is where the following page starts, when there is one. */
function pageOf<Entry>(entries: readonly Entry[], from: number, size: number) {
  return {
    page: entries.slice(from, from + size),
    next: from + size < entries.length ? String(from + size) : undefined,
  };
}

export const linearTools: AddTools = (server, { tickets, url, now }) => {
  /** The first ticket of a team is the parent of the others. */
  function parentOf({ project, number }: Ticket): string | undefined {
    const first = tickets.find((ticket) => ticket.project === project);
    return first && first.number !== number ? keyOf(first) : undefined;
  }
  const types = { todo: 'unstarted', started: 'started', done: 'completed' };
  server.registerTool('get_workspace', {}, () => asJson({ id: 'acme', name: WORKSPACE, url }));

  const inputSchema = {
    assignee: z.literal('me'),
    limit: z.number().max(250),
    cursor: z.string().optional(),
  };
  server.registerTool('list_issues', { inputSchema }, ({ limit, cursor }) => {
    const { page, next } = pageOf(tickets, Number(cursor ?? 0), limit);
    const issues = page.map((ticket) => ({
      id: keyOf(ticket),
      uuid: `issue-${ticket.number}`,
      title: ticket.title,
      description: ticket.body,
      url: `${url}/issue/${keyOf(ticket)}`,
      status: STATUS_NAMES[ticket.state],
      statusType: types[ticket.state],
      assignee: PERSON.name,
      assigneeId: PERSON.id,
      parentId: parentOf(ticket),
      updatedAt: changedAt(ticket, now()),
      completedAt: finishedAt(ticket, now()),
    }));
    return asJson({ issues, hasNextPage: next !== undefined, cursor: next });
  });
};

/** Two sites, so that a connect has to choose; the person's tickets are in the first. */
export const jiraTools: AddTools = (server, { tickets, now }, { tools }) => {
  const categories = { todo: 'new', started: 'indeterminate', done: 'done' };
  const site = {
    cloudId: 'acme',
    url: `https://${WORKSPACE.toLowerCase()}.atlassian.net`,
    products: ['jira'],
  };
  const sandbox = { ...site, cloudId: 'acme-sandbox', url: site.url.replace('.', '-sandbox.') };
  const asData = (data: unknown) => asJson({ data });
  server.registerTool('getAccessibleAtlassianResources', {}, () => asData([site, sandbox]));
  if (tools !== 'all') return;

  const inputSchema = {
    cloudId: z.enum([site.cloudId, sandbox.cloudId]),
    view: z.enum(['summary', 'full']).optional(),
    jql: z.string(),
    maxResults: z.number().max(100),
    nextPageToken: z.string().optional(),
  };
  const issueOf = (ticket: Ticket) => ({
    id: String(10_000 + ticket.number),
    key: keyOf(ticket),
    fields: {
      summary: ticket.title,
      description: ticket.body || null,
      status: { name: STATUS_NAMES[ticket.state], statusCategory: { key: categories[ticket.state] } },
      assignee: { accountId: PERSON.id, displayName: PERSON.name },
      updated: changedAt(ticket, now()),
      resolutiondate: finishedAt(ticket, now()),
    },
  });
  server.registerTool(
    'searchJiraIssuesUsingJql',
    { inputSchema },
    ({ cloudId, jql, maxResults, nextPageToken, view }) => {
      const excluded = /\bid NOT IN \(([\d, ]+)\)/.exec(jql)?.[1].split(/, */) ?? [];
      const issues = tickets
        .map(issueOf)
        .filter(({ id }) => !excluded.includes(id))
        .map((issue) => (view === 'full' ? issue : { ...issue, fields: { summary: issue.fields.summary } }));
      const found = cloudId === site.cloudId ? issues : [];
      // The hosted service has two forms of answer. In this one it sends a few issues only, and calls them the last.
      if (excluded.length === 0 && !nextPageToken) {
        const pageInfo = { hasNextPage: false, endCursor: null };
        return asData({
          issues: { nodes: found.slice(0, MOST_NODES), totalCount: found.length, pageInfo },
        });
      }
      const { page, next } = pageOf(found, Number(nextPageToken ?? 0), maxResults);
      return asData({ issues: page, nextPageToken: next });
    },
  );
};

/** This vendor answers with TOON text in place of JSON. */
export const attioTools: AddTools = (server, { tickets, now }) => {
  server.registerTool('whoami', {}, () =>
    asText(`workspace_member_id: ${PERSON.id}\nworkspace_name: ${WORKSPACE}`),
  );

  const inputSchema = {
    assignee_workspace_member_id: z.literal(PERSON.id),
    is_completed: z.boolean(),
    limit: z.number().max(10),
    offset: z.number(),
  };
  server.registerTool('list-tasks', { inputSchema }, ({ is_completed, limit, offset }) => {
    const { page, next } = pageOf(
      tickets.filter(({ state }) => (state === 'done') === is_completed),
      offset,
      limit,
    );
    const tasks = page.flatMap((ticket) => [
      `  - task_id: task-${ticket.number}`,
      `    content: ${JSON.stringify(ticket.title)}`,
      `    is_completed: ${is_completed}`,
      '    assignees[1]{workspace_member_id}:',
      `      ${PERSON.id}`,
      `    created_at: "${changedAt(ticket, now())}"`,
    ]);
    return asText([`tasks[${page.length}]:`, ...tasks, `has_more: ${next !== undefined}`].join('\n'));
  });
};
