const PROVIDER_BY_HOST: ReadonlyMap<string, string> = new Map([
  ['github.com', 'github'],
  ['gitlab.com', 'gitlab'],
  ['bitbucket.org', 'bitbucket'],
]);
/**
 * One of these hosts under another name: that of its service on port 443, as "ssh.github.com", or one that the person
 * made up in the settings of SSH for a second account, as "github.com-work".
 */
const KNOWN_HOST = new RegExp(
  `(?<![^._-]|^gist\\.)(${[...PROVIDER_BY_HOST.keys()].join('|').replaceAll('.', '\\.')})(?![^._-])`,
);
/** The forms of an address of Azure DevOps. An older host begins with the organization, which else the path does. */
const AZURE =
  /^(?:(?:(?:ssh\.)?dev\.azure|vs-ssh\.visualstudio)\.com[\w.-]*\/v3|dev\.azure\.com|(?!vs-ssh)([\w-]+)\.visualstudio\.com(?:\/DefaultCollection)?)\/(.+)$/i;

/**
 * The user name and password of a URL, which are removed first. An at sign that is still there may follow a password
 * that contains a slash, so the patterns below refuse it.
 */
const LOGIN_RE = /(?<=:\/\/)[^@/]*@/;
/** A URL, perhaps after the name of a git helper, as in "https::https://…". Its path may begin with an at sign. */
const URL_RE = /^(?:[\w+.-]+::)*[a-z][a-z\d+.-]*:\/\/([\w.-]+)(:\d+)?\/(@?[^@?#]*)(?:[?#][^@]*)?$/i;
/** The short form "user@host:path". It must not match a URL that `URL_RE` refused. */
const SCP_RE = /^(?:[\w.-]+@)?([\w.-]+)():(?!\/\/[^/])([^@?]*)(?:\?[^@]*)?$/;

/** Repositories on this computer, as a URL or behind a drive's letter. Where they lie is nobody's business. */
const LOCAL_RE = /^(?:file|[a-z]):/i;

export interface Remote {
  provider: string;
  host: string;
  /** Contains "/" for nested groups. */
  owner: string;
  repo: string;
}

/** The server and the path on it, under the names that its own pages have. */
function placeOf(host: string, port: string, path: string): { provider: string; path: string } {
  const known = KNOWN_HOST.exec(host)?.[1];
  if (known) return { provider: PROVIDER_BY_HOST.get(known)!, path };
  const [, organization = '', project] = AZURE.exec(`${host}/${path}`) ?? [];
  if (project) {
    return { provider: 'dev.azure.com', path: `${organization}/${project.replace(/(?<=^|\/)_\w+\//g, '')}` };
  }
  // "ssh." names a code host's service on port 443, and "www." is a typo that still clones.
  return { provider: host.replace(/^(?:ssh|www)\./, '') + port, path };
}

/** User names, passwords and queries are never part of the result. */
export function parseRemoteUrl(text: string): Remote | null {
  const url = text.trim().replace(LOGIN_RE, '');
  const match = URL_RE.exec(url) ?? SCP_RE.exec(url);
  if (!match) return null;
  const host = match[1].toLowerCase();
  const { provider, path } = placeOf(host, match[2] ?? '', match[3]);
  const segments = path
    .replace(/(?:\.git)?\/?$/, '')
    .split('/')
    .filter((segment) => segment !== '');
  const repo = segments.pop();
  if (repo === undefined || segments.length === 0) return null;
  if (LOCAL_RE.test(url)) return { provider: 'file', host: '', owner: 'local', repo };
  return { provider, host, owner: segments.join('/'), repo };
}
