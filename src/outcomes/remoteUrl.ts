const PROVIDER_BY_HOST: ReadonlyMap<string, string> = new Map([
  ['github.com', 'github'],
  ['gitlab.com', 'gitlab'],
  ['bitbucket.org', 'bitbucket'],
]);

/**
 * The user name and password of a URL, which are removed first. An at sign that is still there may follow a password
 * that contains a slash, so the patterns below refuse it.
 */
const LOGIN_RE = /(?<=:\/\/)[^@/]*@/;
/** A URL, perhaps after the name of a git helper, as in "https::https://…". Its path may begin with an at sign. */
const URL_RE = /^(?:[\w+.-]+::)*[a-z][a-z\d+.-]*:\/\/([\w.-]+)(?::\d+)?\/(@?[^@?#]*)(?:[?#][^@]*)?$/i;
/** The short form "user@host:path". It must not match a URL that `URL_RE` refused. */
const SCP_RE = /^(?:[\w.-]+@)?([\w.-]+):(?!\/\/[^/])([^@?]*)(?:\?[^@]*)?$/;

/** Repositories on this computer, as a URL or behind a drive's letter. Where they lie is nobody's business. */
const LOCAL_RE = /^(?:file|[a-z]):/i;

export interface Remote {
  provider: string;
  host: string;
  /** Contains "/" for nested groups. */
  owner: string;
  repo: string;
}

/** "ssh." names a code host's service on port 443, and "www." is a typo that still clones. */
const hostAlias = (host: string) => host.replace(/^(?:ssh|www)\./, '');

/** User names, passwords and queries are never part of the result. */
export function parseRemoteUrl(text: string): Remote | null {
  const url = text.trim().replace(LOGIN_RE, '');
  const match = URL_RE.exec(url) ?? SCP_RE.exec(url);
  if (!match) return null;
  const host = match[1].toLowerCase();
  const segments = match[2]
    .replace(/(?:\.git)?\/?$/, '')
    .split('/')
    .filter((segment) => segment !== '');
  const repo = segments.pop();
  if (repo === undefined || segments.length === 0) return null;
  if (LOCAL_RE.test(url)) return { provider: 'file', host: '', owner: 'local', repo };
  const alias = hostAlias(host);
  return { provider: PROVIDER_BY_HOST.get(alias) ?? alias, host, owner: segments.join('/'), repo };
}
