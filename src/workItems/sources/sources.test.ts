import { encode } from '@toon-format/toon';
import { ONE_DAY_MS, PLAYED_CODE_HOST_APP } from '@workmosaic/shared';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { JumpingClock } from '../../utils/testing/jumpingClock.ts';
import { createAppTokenClient } from '../signIn/appTokenClient.ts';
import { anItem, NOW } from '../testing/fixtures.ts';
import { attio } from './attio.ts';
import { github } from './github.ts';
import { jira } from './jira.ts';
import { linear } from './linear.ts';
import { flatten, ShortAnswer } from './vendorData.ts';

const SITE = { id: 'ada', name: 'Acme', url: 'https://acme.example//' };
const daysAgo = (days: number) => new Date(NOW - days * ONE_DAY_MS).toISOString();
const many = <Value>(count: number, make: (index: number) => Value) =>
  Array.from({ length: count }, (_, index) => make(index));

/** Answers the calls in turn, and the last answer from then on. */
function tools(...answers: unknown[]) {
  return {
    callTool: vi.fn(async (_name: string, _args?: object) =>
      answers.length > 1 ? answers.shift() : answers[0],
    ),
  };
}

beforeEach(
  () => void vi.stubEnv('SUPABASE_URL', 'https://hosted.example').stubEnv('SUPABASE_ANON_KEY', 'a.b.c'),
);
afterEach(() => void vi.unstubAllEnvs());

it.each([
  [42, 9, ''],
  ['a\tb\0c\n\u00a0d', 9, 'a b c d'],
  ['x <<<< y >>> z << >>', 20, 'x y z << >>'],
  ['a<<>>><<b', 9, 'ab'],
  ['abc def', 4, 'abc '],
  ['ab😀', 3, 'ab'],
  [`Password:\n${'quokka'.repeat(9)} resets`, 16, '‹redacted› reset'],
])('flattens %j', (text, cap, flat) => {
  expect(flatten(text, cap)).toBe(flat);
});

const FAILURES = [
  'Something went wrong',
  'Error: rate limit exceeded',
  null,
  {},
  { error: true },
  { data: null, errors: [{ message: 'Rate limited' }] },
  { errorMessages: ['Rate limited'], issues: [], tasks: [] },
];

it.each([
  [linear, { issues: [{ id: 'ABC-1' }], hasNextPage: true, cursor: 'two' }],
  [jira, { issues: [{ id: 1, key: 'OPS-1' }], nextPageToken: 'two' }],
  [attio, { tasks: [{ task_id: 't', content: 'Call' }], has_more: true }],
])('$displayName takes no failure for an empty list, on no page', async (source, firstPage) => {
  const last = { issues: [], tasks: [], errors: {}, error: null };
  expect(await source.listItems(tools(firstPage, last), SITE, NOW, [])).toHaveLength(1);
  for (const answer of FAILURES) {
    await expect(source.listItems(tools(answer), SITE, NOW, [])).rejects.toThrow();
    await expect(source.listItems(tools(firstPage, answer), SITE, NOW, [])).rejects.toThrow();
  }
});

it.each([linear, jira, attio])('$displayName offers no workspace for a failure', async (source) => {
  await expect(source.listWorkspaces(tools({ error: true }))).rejects.toThrow();
});

describe('addresses', () => {
  it("are the vendors' own beside a hosted backend, with no app unless one is configured", () => {
    expect([linear, jira, attio].map(({ auth }) => new URL(auth.url).host)).toEqual([
      'mcp.linear.app',
      'mcp.atlassian.com',
      'mcp.attio.com',
    ]);
    vi.stubEnv('GITHUB_APP_SLUG', 'ours');
    expect(github.auth).toMatchObject({
      baseUrl: 'https://api.github.com/',
      clientSecret: '',
      installUrl: undefined,
    });
    vi.stubEnv('GITHUB_APP_CLIENT_SECRET', 'given');
    expect(github.auth.installUrl).toBe('https://github.com/apps/ours/installations/new');
  });

  it('are the played ones beside the local backend, unless they are set', () => {
    vi.stubEnv('SUPABASE_URL', '')
      .stubEnv('SUPABASE_ANON_KEY', '')
      .stubEnv('JIRA_MCP_URL', 'https://jira.example/mcp');
    expect([linear.auth.url, github.auth.baseUrl].map((url) => new URL(url).hostname)).toEqual([
      '127.0.0.1',
      '127.0.0.1',
    ]);
    expect(jira.auth.url).toBe('https://jira.example/mcp');
    vi.stubEnv('GITHUB_APP_CLIENT_ID', 'Iv1.12345678');
    expect(github.auth.oauthBase).toBe('https://github.com/');
  });
});

describe('GitHub', () => {
  const repo = (name: string, fields = {}) => ({
    full_name: name,
    open_issues_count: 1,
    pushed_at: daysAgo(1),
    ...fields,
  });
  const issue = (number: number, fields = {}) => ({
    node_id: `I${number}`,
    number,
    title: 'Title',
    state: 'open',
    ...fields,
  });

  function api(repos: unknown[], issues: (path: string) => unknown = () => []) {
    const request = vi.fn(async (path: string) => {
      const page = Number(/^user\/repos.*&page=(\d)/.exec(path)?.[1]);
      return page ? repos.slice((page - 1) * 100, page * 100) : issues(path);
    });
    return { request, paths: () => request.mock.calls.map(([path]) => path) };
  }

  it('gives the open issues and those closed lately, and no pull request', async () => {
    const open = issue(1, {
      body: 'Line one\nline two',
      html_url: 'https://github.com/a/b/issues/1',
      assignees: [
        { id: 7, login: 'ada' },
        { id: 8, login: 'grace' },
      ],
      parent_issue_url: 'https://api.github.com/repos/a/other/issues/9',
      updated_at: daysAgo(0),
    });
    const closed = (number: number, days: number) =>
      issue(number, { state: 'closed', state_reason: 'not_planned', closed_at: daysAgo(days) });
    const client = api([repo('a/b')], (path) =>
      path.includes('state=open')
        ? [open, issue(2, { pull_request: {} }), null, { number: 3 }]
        : [closed(4, 13), closed(5, 15)],
    );
    expect(await github.listItems(client, SITE, NOW, [])).toEqual([
      {
        ref: 'github:I1',
        key: 'a/b#1',
        url: 'https://github.com/a/b/issues/1',
        title: 'Title',
        digest: 'Line one line two',
        status: 'Open',
        status_cat: null,
        assignee: { id: '7', name: 'ada' },
        parent_key: 'a/other#9',
        updated_at: NOW,
        resolved_at: null,
      },
      expect.objectContaining({ key: 'a/b#4', status: 'Closed as not planned', status_cat: 'done' }),
    ]);
  });

  it('asks only repositories with open issues, and for closed ones only those touched lately', async () => {
    const client = api([
      repo('a/old', { pushed_at: daysAgo(15) }),
      repo('a/empty', { open_issues_count: 0 }),
      repo('a/off', { has_issues: false }),
      repo('a/new'),
    ]);
    await github.listItems(client, SITE, NOW, []);
    expect(client.paths()).toEqual([
      'user/repos?per_page=100&page=1&sort=updated',
      'repos/a/new/issues?assignee=ada&per_page=50&state=open',
      `repos/a/new/issues?assignee=ada&per_page=50&state=closed&since=${daysAgo(14)}`,
      'repos/a/old/issues?assignee=ada&per_page=50&state=open',
    ]);
  });

  it('asks for a known ticket that the list lacks before it goes', async () => {
    const assignees = [{ id: 7, login: 'Ada' }];
    const issues: Record<string, object | undefined> = {
      1: issue(1, { assignees, state: 'closed', closed_at: daysAgo(1) }),
      2: issue(2, { assignees, state: 'closed', closed_at: daysAgo(20) }),
      3: issue(3, { assignees: [{ id: 8, login: 'grace' }] }),
      // Moved to another repository, where it has another number.
      5: issue(9, { assignees, repository_url: 'https://api.github.com/repos/a/c' }),
      6: issue(9, { assignees, repository_url: 'https://api.github.com/repos/a/c' }),
    };
    const client = api([repo('a/b', { open_issues_count: 0 })], (path) => {
      const found = issues[path.replace('repos/a/b/issues/', '')];
      if (!found) throw new Error('http_404');
      return found;
    });
    const known = many(6, (index) => anItem(`github:I${index + 1}`, { key: `a/b#${index + 1}` }));
    const listed = await github.listItems(client, SITE, NOW, known);
    expect(listed.map(({ key, status }) => [key, status])).toEqual([
      ['a/b#1', 'Closed'],
      ['a/c#9', 'Open'],
    ]);
  });

  it('keeps a known ticket of an organization that doesn’t let the person in from here', async () => {
    const client = api([repo('a/b', { open_issues_count: 0 })], () => {
      throw new Error('http_403');
    });
    const known = anItem('github:I1', { key: 'a/b#1' });
    const listed = await github.listItems(client, SITE, NOW, [known]).catch((error) => error);
    expect(listed).toBeInstanceOf(ShortAnswer);
    expect(listed.mayLack(known)).toBe(true);
  });

  it('makes at most 83 requests, and stops at 200 items', async () => {
    const repos = many(400, (index) => repo(`a/r${index}`));
    const [quiet, busy] = [api(repos), api(repos, () => many(45, issue))];
    await github.listItems(quiet, SITE, NOW, []);
    expect(await github.listItems(busy, SITE, NOW, [])).toHaveLength(200);
    expect([quiet.paths().length, busy.paths().length]).toEqual([83, 9]);
  });

  it('counts suspended installations, and fails on answers that name no login or repository', async () => {
    const answering = (answer: unknown) => ({ request: async () => answer });
    const installations = [{ suspended_at: daysAgo(1) }, {}];
    expect(await github.access!(answering({ installations }))).toEqual({ installations: 2, suspended: 1 });
    await expect(github.listWorkspaces(answering({}))).rejects.toThrow('no_login');
    await expect(github.access!(answering({ message: 'Slow down' }))).rejects.toThrow('bad_answer');
  });

  it.each<[number, string, boolean]>([
    [403, 'Resource protected by organization SAML enforcement.', true],
    [404, 'Not Found', true],
    [410, 'Issues are disabled for this repo', true],
    [451, 'Repository access blocked', true],
    [403, 'You have exceeded a secondary rate limit.', false],
    [429, 'API rate limit exceeded for user ID 1.', false],
    [502, '<html>Unicorn!</html>', false],
  ])('answered %i "%s" by one repository, reads the others: %s', async (status, message, readsOthers) => {
    const client = createAppTokenClient({
      ...PLAYED_CODE_HOST_APP,
      source: 'github',
      apiBase: 'https://api.example/',
      oauthBase: 'https://code.example/',
      callbackPath: '',
      headers: {},
      log: () => {},
      openExternal: async () => {},
      clock: new JumpingClock(NOW),
      tokenStore: {
        available: async () => true,
        key: () => 'ada',
        load: async () => ({ kind: 'github_app', access_token: 'a' }),
        save: async () => {},
        update: async () => null,
        remove: async () => null,
      },
      fetch: async (target) => {
        const { pathname } = new URL(String(target));
        if (pathname === '/user/repos') return Response.json([repo('a/shut'), repo('a/open')]);
        return pathname.includes('a/shut')
          ? Response.json({ message }, { status })
          : Response.json([issue(1, { title: pathname })]);
      },
    });
    await client.connect();
    const listed = await github.listItems(client, SITE, NOW, []).catch((error) => error);
    const [lost, elsewhere] = ['a/shut#7', 'a/open#7'].map((key) => anItem('github:7', { key }));
    if (!readsOthers) return expect(listed).not.toBeInstanceOf(ShortAnswer);
    expect(listed).toMatchObject({ message: 'short_answer', items: [{ key: 'a/open#1' }, {}] });
    expect([listed.mayLack(lost), listed.mayLack(elsewhere)]).toEqual([true, false]);
  });

  it('goes on after the person has changed their login', async () => {
    const request = vi.fn(async (path: string) => {
      if (path === 'user') return { login: 'lovelace' };
      if (path.startsWith('user/repos')) return [repo('a/b')];
      if (path.includes('assignee=ada')) throw new Error('http_422');
      return path.includes('state=open') ? [issue(1)] : [];
    });
    expect(await github.listItems({ request }, SITE, NOW, [])).toMatchObject([{ key: 'a/b#1' }]);
    await expect(github.listItems({ request }, { ...SITE, id: 'lovelace' }, NOW, [])).resolves.toHaveLength(
      1,
    );
  });

  it('takes no failure for an empty list, whether of repositories or of issues', async () => {
    const repos = many(100, (index) => repo(`a/r${index}`));
    const failing = (part: string) => {
      const { request } = api(repos, () => [issue(1)]);
      return { request: async (path: string) => (path.includes(part) ? { error: true } : request(path)) };
    };
    for (const part of ['&page=1', '&page=2', 'a/r7/issues', 'state=closed']) {
      await expect(github.listItems(failing(part), SITE, NOW, [])).rejects.toThrow('vendor_error');
    }
  });
});

describe('Linear', () => {
  it('reads both spellings of an issue, page after page, whatever they are wrapped in', async () => {
    const client = tools(
      {
        issues: [
          {
            id: 'ABC-1',
            uuid: 'u1',
            status: 'In Review',
            statusType: 'Started',
            assignee: 'Ada',
            assigneeId: 'm',
            updatedAt: NOW,
            parentId: 'ABC-9',
          },
          { id: 'ABC-2', uuid: 'u2', parentId: 'u1' },
          { title: 'Without an id' },
        ],
        hasNextPage: true,
        nextCursor: 'two',
      },
      {
        data: {
          nodes: [3, 20].map((days) => ({
            id: `u${days}`,
            identifier: `ABC-${days}`,
            state: { name: 'Canceled', type: 'canceled' },
            assignee: { id: 'm', name: 'Ada' },
            parent: { identifier: 'ABC-1' },
            canceledAt: daysAgo(days),
          })),
        },
        hasNextPage: true,
      },
    );
    const assignee = { id: 'm', name: 'Ada' };
    expect(await linear.listItems(client, undefined, NOW, [])).toMatchObject([
      {
        ref: 'linear:u1',
        key: 'ABC-1',
        status: 'In Review',
        status_cat: 'in_progress',
        assignee,
        updated_at: NOW,
        parent_key: 'ABC-9',
      },
      { ref: 'linear:u2', parent_key: 'ABC-1' },
      {
        ref: 'linear:u3',
        key: 'ABC-3',
        status_cat: 'done',
        assignee,
        parent_key: 'ABC-1',
        resolved_at: NOW - 3 * ONE_DAY_MS,
      },
    ]);
    const args = { assignee: 'me', orderBy: 'updatedAt', includeArchived: false, limit: 50 };
    expect(client.callTool.mock.calls).toEqual([
      ['list_issues', args],
      ['list_issues', { ...args, cursor: 'two' }],
    ]);
  });

  it.each([(list: object) => ({ issues: list }), (list: object) => ({ data: list }), (list: object) => list])(
    'goes on behind the cursor of nodes',
    async (answerWith) => {
      const page = (id: number, pageInfo: object) =>
        answerWith({ nodes: [{ id: `u${id}`, identifier: `ABC-${id}` }], pageInfo });
      const client = tools(page(1, { hasNextPage: true, endCursor: 'two' }), page(2, { hasNextPage: false }));
      expect(await linear.listItems(client, undefined, NOW, [])).toHaveLength(2);
      expect(client.callTool.mock.calls[1][1]).toMatchObject({ cursor: 'two' });
    },
  );

  it.each([
    [
      { workspace: { id: 'w', name: 'Acme', urlKey: 'acme' } },
      { id: 'w', name: 'Acme', url: 'https://linear.app/acme' },
    ],
    ['fine', { id: 'workspace', name: 'Linear', url: 'https://linear.app' }],
  ])('has one workspace for %j', async (answer, workspace) => {
    expect(await linear.listWorkspaces(tools(answer))).toEqual([workspace]);
  });
});

describe('Jira', () => {
  it.each([[[{ cloudId: 'x', url: 'https://acme.atlassian.net', products: ['jira'] }]], [{ resources: [] }]])(
    'reads answers that are wrapped: %j',
    async (sites) => {
      const wrapped = (data: unknown) => tools({ data });
      const listed = Array.isArray(sites) ? [{ id: 'x', name: 'acme.atlassian.net', url: sites[0].url }] : [];
      expect(await jira.listWorkspaces(wrapped(sites))).toEqual(listed);
      const client = wrapped({ issues: [{ id: 1, key: 'OPS-1' }] });
      expect(await jira.listItems(client, SITE, NOW, [])).toMatchObject([{ key: 'OPS-1' }]);
      expect(client.callTool.mock.calls[0][1]).toMatchObject({ view: 'full' });
    },
  );

  it('lists each site once', async () => {
    const resources = [SITE, { ...SITE, name: 'Again' }, { name: 'No id' }, { id: 'bare' }];
    expect(await jira.listWorkspaces(tools({ resources }))).toEqual([
      SITE,
      { id: 'bare', name: 'bare', url: '' },
    ]);
  });

  it('reads a description that comes as a tree', async () => {
    const paragraph = (...content: object[]) => ({ type: 'paragraph', content });
    const description = {
      content: [
        paragraph({ text: 'One' }, { type: 'hardBreak' }, { text: 'tw' }, { text: 'o' }),
        paragraph({ text: 'Three' }),
      ],
    };
    const status = { name: 'Doing', statusCategory: { key: 'indeterminate' } };
    const issues = [
      { id: 1, key: 'OPS-1', fields: { description, status } },
      { id: 2 },
      { id: 3, key: 'OPS-3' },
    ];
    expect(await jira.listItems(tools({ issues }), SITE, NOW, [])).toMatchObject([
      {
        ref: 'jira:1',
        url: 'https://acme.example/browse/OPS-1',
        digest: 'One two Three',
        status_cat: 'in_progress',
      },
      { ref: 'jira:3', status_cat: null, updated_at: 0 },
    ]);
  });

  /** The server, which sends five issues at most as nodes, and says that there are no more. */
  function server(ids: readonly number[], { canExclude = true, countsOnce = false } = {}) {
    const callTool = vi.fn(async (_name: string, args: { jql?: string } = {}) => {
      const excluded = canExclude ? (args.jql?.match(/NOT IN \((.*?)\)/)?.[1].split(', ') ?? []) : [];
      const left = ids.filter((id) => !excluded.includes(String(id)));
      const nodes = left.slice(0, 5).map((id) => ({ id: String(id), key: `OPS-${id}` }));
      // The plain form tells no count.
      if (countsOnce && left.length < ids.length) return { issues: nodes };
      return {
        issues: { nodes, totalCount: left.length, pageInfo: { hasNextPage: false, endCursor: null } },
      };
    });
    return { callTool };
  }

  it.each([
    [0, 1],
    [5, 1],
    [12, 3],
    [300, 40],
  ])('gets all of %i issues, up to 200, from a server that sends few at a time', async (count, calls) => {
    const client = server(many(count, (id) => id));
    expect(await jira.listItems(client, SITE, NOW, [])).toHaveLength(Math.min(count, 200));
    expect(client.callTool).toHaveBeenCalledTimes(calls);
    const inBothForms = server(
      many(count, (id) => id),
      { countsOnce: true },
    );
    expect(await jira.listItems(inBothForms, SITE, NOW, [])).toHaveLength(Math.min(count, 200));
  });

  it('says so when the server holds issues back, or refuses to send the rest', async () => {
    const [silent, strict] = [server([1, 2, 3, 4, 5, 6], { canExclude: false }), server([1, 2, 3, 4, 5, 6])];
    const first = await strict.callTool('', {});
    strict.callTool.mockResolvedValueOnce(first).mockRejectedValueOnce(new Error('tool_error'));
    for (const client of [silent, strict]) {
      const listed = jira.listItems(client, SITE, NOW, []);
      await expect(listed).rejects.toMatchObject({ message: 'short_answer', items: { length: 5 } });
    }
  });

  it('goes on behind the cursor of nodes', async () => {
    const page = (id: number, pageInfo: object) => ({
      issues: { nodes: [{ id, key: `OPS-${id}` }], totalCount: 2, pageInfo },
    });
    const client = tools(page(1, { hasNextPage: true, endCursor: 'two' }), page(2, { hasNextPage: false }));
    expect(await jira.listItems(client, SITE, NOW, [])).toHaveLength(2);
    expect(client.callTool.mock.calls[1][1]).toMatchObject({ nextPageToken: 'two' });
  });

  it('stops at 200 items', async () => {
    let id = 0;
    const page = () => ({
      issues: many(100, () => ({ id: ++id, key: `OPS-${id}` })),
      nextPageToken: 'more',
    });
    const client = tools(page(), page(), page());
    expect(await jira.listItems(client, SITE, NOW, [])).toHaveLength(200);
    const jql =
      'assignee = currentUser() AND (statusCategory != Done OR resolved >= -14d) ORDER BY updated DESC';
    expect(client.callTool.mock.calls.map(([, args]) => args)).toMatchObject([
      { cloudId: 'ada', jql },
      { nextPageToken: 'more' },
    ]);
  });
});

describe('Attio', () => {
  const content = 'Send Contoso the offer, the terms and the prices';
  const task = (index: number) => ({
    task_id: `t${index}`,
    content,
    assignees: [{ workspace_member_id: 'm' }],
    created_at: daysAgo(0),
  });

  it('reads pages of ten, in TOON or JSON', async () => {
    const full = encode({ tasks: many(10, task), has_more: true });
    const client = tools(full, full, {
      tasks: [task(21), { task_id: 'empty', content: ' ' }],
      has_more: false,
    });
    const items = await attio.listItems(client, SITE, NOW, []);
    const fields = {
      key: content.slice(0, 32),
      title: content,
      assignee: { id: 'm', name: '' },
      updated_at: NOW,
    };
    expect([items.length, items[0], items[20]]).toMatchObject([
      21,
      { ...fields, ref: 'attio:task:t0' },
      fields,
    ]);
    expect(client.callTool.mock.calls.map(([, args]) => args)).toMatchObject(
      [0, 10, 20].map((offset) => ({ offset, limit: 10 })),
    );
  });

  it("takes the person's member id for the workspace", async () => {
    expect(await attio.listWorkspaces(tools('workspace_member:\n  id: m'))).toMatchObject([
      { id: 'm', name: 'Attio' },
    ]);
    await expect(attio.listWorkspaces(tools('workspace_name: Acme'))).rejects.toThrow('no_member_id');
  });
});
