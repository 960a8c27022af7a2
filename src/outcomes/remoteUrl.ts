const PROVIDER_BY_HOST: ReadonlyMap<string, string> = new Map([
  ['github.com', 'github'],
  ['gitlab.com', 'gitlab'],
  ['bitbucket.org', 'bitbucket'],
]);

const URL_RE = /^[a-z][a-z\d+.-]*:\/\/(?:[^@/]*@)?([\w.-]+)(?::\d+)?\/(.*)$/i;
/**
 * Not for a URL that the form above missed, and not for "user:password@host:path": either would put the password
 * into the path. "file:///" has no place for one.
 */
const SCP_RE = /^(?:[\w.-]+@)?([\w.-]+):(?!\/\/[^/]|[^/]*@)(.*)$/;

export interface Remote {
  provider: string;
  host: string;
  /** Holds "/" for nested groups. */
  owner: string;
  repo: string;
}

/** "ssh." names a code host's service on port 443, and "www." is a typo that still clones. */
const hostAlias = (host: string) => host.replace(/^(?:ssh|www)\./, '');

/** User names and passwords are never part of the result. */
export function parseRemoteUrl(text: string): Remote | null {
  const url = text.trim();
  const match = URL_RE.exec(url) ?? SCP_RE.exec(url);
  if (!match) return null;
  const host = match[1].toLowerCase();
  const segments = match[2]
    .replace(/(?:\.git)?\/?$/, '')
    .split('/')
    .filter((segment) => segment !== '');
  const repo = segments.pop();
  if (repo === undefined || segments.length === 0) return null;
  const alias = hostAlias(host);
  return { provider: PROVIDER_BY_HOST.get(alias) ?? alias, host, owner: segments.join('/'), repo };
}
