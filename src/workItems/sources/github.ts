import { equalsIgnoreCase, isRecord, listOf, messageOf, recordOf, textOf } from '@workmosaic/shared';
import { codeHostConfig } from '../../utils/appConfig.ts';
import type { Ticket } from '../ticket.ts';
import type { ApiReader, AppAuth, SourceAdapter } from './adapter.ts';
import {
  DIGEST_CHARS,
  doneCutoffMs,
  flatten,
  idOf,
  isOpenOrRecent,
  missingFrom,
  NAME_CAP,
  requireList,
  ShortAnswer,
  SYNC_MAX_ITEMS,
  TITLE_CAP,
  timeOf,
} from './vendorData.ts';

const REPO_PAGE_SIZE = 100;
const REPO_PAGES = 3;
/** Keeps a large organization from turning one sync into hundreds of calls. */
const MAX_REPOS_SCANNED = 40;
const ISSUE_PAGE_SIZE = 50;
/**
 * Answers about one repository, though it is listed: its organization lets the person in from its own network or after
 * its own sign-in only, or its issues are switched off. All others can still be read.
 */
const REFUSED_REPO = /^http_(403|404|410|451)$/;
/** Of these answers, those that say of a single issue that it was deleted. */
const GONE = /^http_(404|410)$/;

interface Repo {
  name: string;
  touchedMs: number;
}

export const github: SourceAdapter<ApiReader, AppAuth> = {
  id: 'github',
  displayName: 'GitHub',
  populatedTitleWords: 3,

  get auth(): AppAuth {
    const { apiBase, webBase, slug, clientId, clientSecret } = codeHostConfig();
    return {
      mode: 'app',
      baseUrl: apiBase,
      oauthBase: webBase,
      headers: { Accept: 'application/vnd.github+json', 'X-GitHub-Api-Version': '2022-11-28' },
      callbackPath: '/github/callback',
      clientId,
      clientSecret,
      // Nobody should install an app that this build can't sign in to.
      installUrl: slug && clientSecret ? `${webBase}apps/${slug}/installations/new` : undefined,
    };
  },

  async listWorkspaces(client) {
    const login = textOf(recordOf(await client.request('user')).login);
    if (!login) throw new Error('no_login');
    return [{ id: login, name: login, url: `${codeHostConfig().webBase}${login}` }];
  },

  async access(client) {
    const answer = recordOf(await client.request('user/installations?per_page=100'));
    const installations = requireList(answer, answer.installations);
    const suspended = installations.filter((installation) => recordOf(installation).suspended_at);
    return { installations: installations.length, suspended: suspended.length };
  },

  async listItems(client, workspace, nowMs, known) {
    if (!workspace?.id) throw new Error('no_workspace');
    try {
      return await listIssues(client, workspace.id, nowMs, known);
    } catch (error) {
      // The code host knows nobody by a login that the person has changed since they connected.
      if (messageOf(error) !== 'http_422') throw error;
      const [{ id: login }] = await github.listWorkspaces(client);
      if (login === workspace.id) throw error;
      return listIssues(client, login, nowMs, known);
    }
  },
};

/** Asks for each repository: with an app's token, the vendor's routes across repositories return an empty list. */
async function listIssues(
  client: ApiReader,
  login: string,
  nowMs: number,
  known: readonly Ticket[],
): Promise<Ticket[]> {
  const cutoffMs = doneCutoffMs(nowMs);
  const myIssues = `assignee=${encodeURIComponent(login)}&per_page=${ISSUE_PAGE_SIZE}`;
  const held: Ticket[] = [];
  const refused = new Set<string>();

  async function readRepo({ name, touchedMs }: Repo): Promise<void> {
    const passes = ['state=open'];
    if (touchedMs >= cutoffMs) passes.push(`state=closed&since=${new Date(cutoffMs).toISOString()}`);
    for (const pass of passes) {
      for (const issue of requireList(await client.request(`repos/${name}/issues?${myIssues}&${pass}`))) {
        const item = normalizeIssue(issue, name);
        // `since` goes by the last update, not by the closing.
        if (item && isOpenOrRecent(item, nowMs)) held.push(item);
      }
    }
  }

  const repos = scannableRepos(await listRepos(client));
  for (const repo of repos) {
    if (held.length >= SYNC_MAX_ITEMS) break;
    await readRepo(repo).catch((error) => {
      refused.add(repo.name);
      if (!REFUSED_REPO.test(messageOf(error)) || refused.size === repos.length) throw error;
    });
  }
  /** A repository without open issues isn't asked, nor an old one for those that were closed. */
  async function readMissing({ key }: Ticket): Promise<void> {
    const [repo, number] = key.split('#');
    if (refused.has(repo)) return;
    const issue = await client.request(`repos/${repo}/issues/${number}`).catch((error) => {
      if (!REFUSED_REPO.test(messageOf(error))) throw error;
      if (!GONE.test(messageOf(error))) refused.add(repo);
      return null;
    });
    const item = normalizeIssue(issue, repo);
    if (held.some(({ ref }) => ref === item?.ref)) return;
    const isMine = listOf(recordOf(issue).assignees).some((assignee) =>
      equalsIgnoreCase(textOf(recordOf(assignee).login), login),
    );
    if (item && isMine && isOpenOrRecent(item, nowMs)) held.push(item);
  }
  for (const item of missingFrom(held, known)) {
    if (held.length < SYNC_MAX_ITEMS && isOpenOrRecent(item, nowMs)) await readMissing(item);
  }

  const items = held.slice(0, SYNC_MAX_ITEMS);
  if (refused.size === 0) return items;
  throw new ShortAnswer(
    items,
    (item) => refused.has(item.key.replace(/#\d+$/, '')) && isOpenOrRecent(item, nowMs),
  );
}

async function listRepos(client: ApiReader): Promise<unknown[]> {
  const repos: unknown[] = [];
  for (let page = 1; page <= REPO_PAGES; page++) {
    const path = `user/repos?per_page=${REPO_PAGE_SIZE}&page=${page}&sort=updated`;
    const found = requireList(await client.request(path));
    repos.push(...found);
    if (found.length < REPO_PAGE_SIZE) break;
  }
  return repos;
}

/** The repositories with open issues, the most recently touched first. */
function scannableRepos(repos: readonly unknown[]): Repo[] {
  return repos
    .map(recordOf)
    .filter(
      (repo) => textOf(repo.full_name) && repo.has_issues !== false && Number(repo.open_issues_count) > 0,
    )
    .map((repo) => ({
      name: textOf(repo.full_name),
      touchedMs: timeOf(repo.pushed_at || repo.updated_at) ?? 0,
    }))
    .sort((a, b) => b.touchedMs - a.touchedMs)
    .slice(0, MAX_REPOS_SCANNED);
}

function normalizeIssue(issue: unknown, askedRepo: string): Ticket | null {
  if (!isRecord(issue) || issue.pull_request || !textOf(issue.node_id) || !Number.isInteger(issue.number))
    return null;
  // The code host leads on to where a repository or an issue was moved.
  const repo = /\/repos\/([^/]+\/[^/]+)$/.exec(textOf(issue.repository_url))?.[1] ?? askedRepo;
  const isClosed = issue.state === 'closed';
  const closedAs = issue.state_reason === 'not_planned' ? 'Closed as not planned' : 'Closed';
  const assignee = listOf(issue.assignees)[0] ?? issue.assignee;
  const parent = /\/repos\/([^/]+\/[^/]+)\/issues\/(\d+)$/.exec(textOf(issue.parent_issue_url));
  return {
    ref: `github:${issue.node_id}`,
    key: `${repo}#${issue.number}`,
    url: textOf(issue.html_url),
    title: flatten(issue.title, TITLE_CAP),
    digest: flatten(issue.body, DIGEST_CHARS),
    status: isClosed ? closedAs : 'Open',
    // How far an open issue has come stands on a project board, which the app may not read.
    status_cat: isClosed ? 'done' : null,
    assignee: isRecord(assignee) ? { id: idOf(assignee.id), name: flatten(assignee.login, NAME_CAP) } : null,
    parent_key: parent && `${parent[1]}#${parent[2]}`,
    updated_at: timeOf(issue.updated_at) ?? 0,
    resolved_at: timeOf(issue.closed_at),
  };
}
