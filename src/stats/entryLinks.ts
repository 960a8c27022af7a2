/** One piece of evidence behind a done entry, as stored with it. */
export interface EvidenceItem {
  /** "HH:MM" in the person's time zone. */
  time?: string;
  /** It was after the midnight that ended the day under which it is listed. */
  next_day?: boolean;
  kind?: string;
  text?: string;
  surface_type?: 'web' | 'app';
  surface_identity?: string;
  url?: string | null;
  /** Of a prompt to a coding agent, as its visit tells it. */
  asked_in?: string[];
  [field: string]: unknown;
}

interface Place {
  host: string;
  /** True only for the path of one item there; home pages, lists and editors' own screens name no work. */
  item: RegExp;
}

/** Code hosts and the address of a commit's page on each. */
export const COMMIT_PATH: Readonly<
  Record<string, { site: string; commit: (repo: string, head: string) => string }>
> = {
  github: { site: 'https://github.com', commit: (repo, head) => `/${repo}/commit/${head}` },
  gitlab: { site: 'https://gitlab.com', commit: (repo, head) => `/${repo}/-/commit/${head}` },
  bitbucket: { site: 'https://bitbucket.org', commit: (repo, head) => `/${repo}/commits/${head}` },
  'dev.azure.com': {
    site: 'https://dev.azure.com',
    // Pushes that were stored earlier have the path from which git clones.
    commit: (repo, head) =>
      `/${repo.replace(/^(?:v3\/)?(.+?)(?:\/_git)?(\/[^/]+)$/, '$1/_git$2')}/commit/${head}`,
  },
};

/**
 * A server whose pages have the address from which it is cloned. One on a port of its own may show them on another, and
 * a name such as "git.acme-work" stands only in the person's settings of SSH.
 */
const SERVER_WITH_PAGES = /^[\w.-]+\.[a-z]{2,}$/;
/** Where some servers answer git alone. */
const WITHOUT_PAGES = /^(?:scm|v1\/repos)\//;

/**
 * Places that hold the work itself, which a client can open once it was shared with them. Mail, chats, meetings,
 * calendars and searches are left out: nobody else can open the person's inbox.
 */
export const WORK_ITEMS: readonly Place[] = [
  {
    host: 'docs.google.com',
    item: /^\/(a\/[^/]+\/)?(document|spreadsheets|presentation|forms|drawings)\/(u\/\d+\/)?d\/[^/]+/,
  },
  { host: 'drive.google.com', item: /^\/(file\/(u\/\d+\/)?d|drive\/(u\/\d+\/)?folders)\/[^/]+/ },
  { host: 'sharepoint.com', item: /^\/:[a-z]:\/.+/ },
  { host: '1drv.ms', item: /^\/(:?[a-z]:?)\/[^/]+/ },
  // Newer links open only with a key, which isn't kept.
  { host: 'dropbox.com', item: /^\/sh?\/[^/]+/ },
  { host: 'box.com', item: /^\/(s|file|folder|notes)\/\w+/ },
  { host: 'notion.so', item: /[0-9a-f]{32}$/ },
  {
    host: 'atlassian.net',
    item: /^\/(browse\/[A-Z][A-Z0-9_]*-\d+|wiki\/spaces\/[^/]+\/pages\/\d+|wiki\/x\/[^/]+)/,
  },
  { host: 'coda.io', item: /^\/d\/[^/]+/ },
  { host: 'airtable.com', item: /^\/(app|shr)\w{8,}/ },
  { host: 'figma.com', item: /^\/(file|design|proto|board|slides)\/\w+/ },
  { host: 'miro.com', item: /^\/app\/board\/[^/]+/ },
  { host: 'canva.com', item: /^\/design\/[\w-]+/ },
  { host: 'loom.com', item: /^\/share\/\w+/ },
  { host: 'asana.com', item: /^\/(0\/\d+\/\d+|1\/\d+\/(.+\/)?task\/\d+)/ },
  { host: 'trello.com', item: /^\/[bc]\/\w+/ },
  { host: 'clickup.com', item: /^\/t\/\w+/ },
  { host: 'monday.com', item: /^\/boards\/\d+/ },
  { host: 'linear.app', item: /^\/[^/]+\/(issue|document|project)\/[^/]+/ },
  {
    host: 'github.com',
    item: /^\/[^/]+\/[^/]+\/(issues\/\d+|pull\/\d+|commit\/\w+|blob\/.+|releases\/tag\/.+)/,
  },
  {
    host: 'gitlab.com',
    item: /^\/.+\/-\/(issues\/\d+|work_items\/\d+|merge_requests\/\d+|commit\/\w+|blob\/.+|releases\/[^/]+)/,
  },
  { host: 'bitbucket.org', item: /^\/[^/]+\/[^/]+\/(issues\/\d+|pull-requests\/\d+|commits\/\w+|src\/.+)/ },
];

/** A link back into a meeting room opens a call that has ended. */
export const MEETING_HOSTS: readonly string[] = [
  'meet.google.com',
  'zoom.us',
  'teams.microsoft.com',
  'webex.com',
  'whereby.com',
];

/** Web mail shows one thing only where the fragment ends in a thread's id. */
const WEB_MAIL = { host: 'mail.google.com', thread: /\/[A-Za-z0-9]{16,}$/ };

const PLACE_LINK_MAX_CHARS = 300;

/** The page of a push's newest commit, or the repository's own page on a server whose addresses are unknown. */
export function commitUrlOf(repoKey: string, head?: string | null): string | null {
  const [provider, ...rest] = String(repoKey ?? '').split('/');
  const repo = rest.join('/');
  // A wiki's commits have no pages.
  if (!provider || rest.length < 2 || repo.endsWith('.wiki')) return null;
  if (Object.hasOwn(COMMIT_PATH, provider)) {
    const { site, commit } = COMMIT_PATH[provider];
    return head ? site + commit(repo, head) : null;
  }
  const hasPages = SERVER_WITH_PAGES.test(provider) && !WITHOUT_PAGES.test(repo);
  return hasPages ? `https://${provider}/${repo}` : null;
}

/** The one link that a client may be shown for an entry: shared work or a commit, nothing of the person's own. */
export function workLinkOf(evidence: unknown): string | null {
  return latestLink(evidence, ({ address, isPush }) => {
    if (!address.startsWith('https://')) return false;
    const url = parse(address);
    return (
      url !== null &&
      (isPush || WORK_ITEMS.some((place) => isOn(url, place.host) && place.item.test(url.pathname)))
    );
  });
}

/** The one link for the person's own recap: any page that is one thing, a mail thread or a chat included. */
export function placeLinkOf(evidence: unknown): string | null {
  return latestLink(evidence, ({ address, isPush }) => {
    if (!/^https:\/\/[^\s"<>]*$/.test(address) || address.length > PLACE_LINK_MAX_CHARS) return false;
    const url = parse(address);
    return url !== null && (isPush || isOnePage(url));
  });
}

function isOnePage(url: URL): boolean {
  if (MEETING_HOSTS.some((host) => isOn(url, host))) return false;
  if (isOn(url, WEB_MAIL.host)) return WEB_MAIL.thread.test(url.hash);
  const place = WORK_ITEMS.find(({ host }) => isOn(url, host));
  return place === undefined || place.item.test(url.pathname);
}

interface Candidate {
  address: string;
  isPush: boolean;
}

function latestLink(evidence: unknown, accepts: (candidate: Candidate) => boolean): string | null {
  let latest: { address: string; time: string } | null = null;
  for (const item of Array.isArray(evidence) ? (evidence as (EvidenceItem | null)[]) : []) {
    const isPush = item?.kind === 'push';
    const isPage = item?.kind !== 'meeting' && item?.surface_type === 'web';
    const address = isPush ? item.url : isPage ? item.surface_identity : undefined;
    if (typeof address !== 'string' || !accepts({ address, isPush })) continue;
    const time = String(item?.time ?? '');
    if (latest === null || time >= latest.time) latest = { address, time };
  }
  return latest?.address ?? null;
}

function parse(address: string): URL | null {
  return URL.canParse(address) ? new URL(address) : null;
}

function isOn(url: URL, host: string): boolean {
  return url.hostname === host || url.hostname.endsWith(`.${host}`);
}
