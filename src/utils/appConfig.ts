import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  LOCAL_BACKEND_ANON_KEY,
  LOCAL_BACKEND_URL,
  type McpTicketSource,
  messageOf,
  PLAYED_CODE_HOST_APP,
  PLAYED_VENDORS_PATH,
  type TicketSource,
} from '@workmosaic/shared';
import type { PageValues } from '../bridge/pageValues.ts';
import { getDesktopRoot } from './paths.ts';

/** What the process needs to know before it can reach anything outside. */
export interface AppConfig {
  readonly supabaseUrl: string;
  readonly supabaseAnonKey: string;
  readonly analyticsKey: string;
  readonly analyticsHost: string;
  readonly githubAppSlug: string;
  readonly githubAppClientId: string;
  readonly githubAppClientSecret: string;
}

const BUILD_FILE = 'build-values.json';
const ANALYTICS_KEY_PREFIX = 'phc_';
const GITHUB_CLIENT_ID_PREFIX = 'Iv';

let buildValues: Record<string, unknown> | undefined;

/**
 * The values of this build, under the names of the environment variables. The file is no part of the repository:
 * whoever makes a build puts it into the program's folder.
 */
function readBuildValues(): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(join(getDesktopRoot(), BUILD_FILE), 'utf8')) ?? {};
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      console.error(`[CONFIG] ${BUILD_FILE} cannot be read:`, messageOf(error));
    }
    return {};
  }
}

function configured(name: string): string {
  const fromEnvironment = process.env[name];
  if (fromEnvironment) return fromEnvironment;
  buildValues ??= readBuildValues();
  const fromBuild = buildValues[name];
  return typeof fromBuild === 'string' ? fromBuild : '';
}

/**
 * Read each value where it is used and keep no copy: a developer's environment file is loaded after this module.
 * With no backend configured, the local one is meant.
 */
export const appConfig: AppConfig = {
  get supabaseUrl() {
    return configured('SUPABASE_URL').replace(/\/$/, '') || LOCAL_BACKEND_URL;
  },
  get supabaseAnonKey() {
    return configured('SUPABASE_ANON_KEY') || (configured('SUPABASE_URL') ? '' : LOCAL_BACKEND_ANON_KEY);
  },
  get analyticsKey() {
    return configured('PUBLIC_ANALYTICS_KEY');
  },
  get analyticsHost() {
    return configured('PUBLIC_ANALYTICS_HOST').replace(/\/$/, '');
  },
  get githubAppSlug() {
    return configured('GITHUB_APP_SLUG');
  },
  get githubAppClientId() {
    return configured('GITHUB_APP_CLIENT_ID');
  },
  get githubAppClientSecret() {
    return configured('GITHUB_APP_CLIENT_SECRET');
  },
};

/** What the program gives its pages, each value by its name: nothing else of the configuration reaches them. */
export const pageValues = (): PageValues => ({
  backendUrl: appConfig.supabaseUrl,
  backendKey: appConfig.supabaseAnonKey,
  analyticsKey: appConfig.analyticsKey,
  analyticsHost: appConfig.analyticsHost,
  privacyUrl: configured('PUBLIC_PRIVACY_URL'),
  termsUrl: configured('PUBLIC_TERMS_URL'),
  faviconService: configured('PUBLIC_FAVICON_SERVICE'),
});

/** True also for a local backend on another port, as tests, recorded days and the demo start it. */
export const usesLocalBackend = (): boolean => appConfig.supabaseUrl.startsWith('http://127.0.0.1:');

/**
 * The maker's web site, which welcomes a new installation and confirms mail addresses. The local backend serves both
 * pages itself; with another backend and no configured site it is empty.
 */
export function makerSiteUrl(): string {
  const url = configured('MAKER_SITE_URL') || (configured('SUPABASE_URL') ? '' : LOCAL_BACKEND_URL);
  return url.replace(/\/$/, '');
}

/** The https folder with this build's releases; a build without one never updates itself. */
export function updateFeedUrl(): string {
  return configured('UPDATE_FEED_URL').replace(/\/$/, '');
}

const VENDOR_MCP_URLS: Record<McpTicketSource, string> = {
  linear: 'https://mcp.linear.app/mcp',
  jira: 'https://mcp.atlassian.com/v2/mcp?tools=all',
  attio: 'https://mcp.attio.com/mcp',
};

/** Where the local backend plays a ticket source; null beside a hosted backend. */
function playedVendorUrl(source: TicketSource): string | null {
  const isLocal = appConfig.supabaseAnonKey === LOCAL_BACKEND_ANON_KEY;
  return isLocal ? `${appConfig.supabaseUrl}${PLAYED_VENDORS_PATH}/${source}` : null;
}

/** Set by LINEAR_MCP_URL, JIRA_MCP_URL and ATTIO_MCP_URL. */
export function vendorMcpUrl(source: keyof typeof VENDOR_MCP_URLS): string {
  const [played, hosted] = [playedVendorUrl(source), VENDOR_MCP_URLS[source]];
  return (
    configured(`${source.toUpperCase()}_MCP_URL`) ||
    (played ? `${played}/mcp${new URL(hosted).search}` : hosted)
  );
}

/** The address under which Attio shows its tasks: its answers don't name a task's page. */
export function attioWebBase(): string {
  const played = configured('ATTIO_MCP_URL') ? null : playedVendorUrl('attio');
  return (configured('ATTIO_WEB_URL') || played || 'https://app.attio.com').replace(/\/$/, '');
}

/** Both bases end in a slash. The played code host is meant only while no app of the real one is configured. */
export function codeHostConfig() {
  const { githubAppSlug: slug, githubAppClientId: clientId, githubAppClientSecret: clientSecret } = appConfig;
  const played = slug || clientId || clientSecret ? null : playedVendorUrl('github');
  if (played) return { ...PLAYED_CODE_HOST_APP, apiBase: `${played}/api/`, webBase: `${played}/` };
  const base = (name: string, usual: string) => (configured(name) || usual).replace(/\/?$/, '/');
  return {
    slug,
    clientId,
    clientSecret,
    apiBase: base('GITHUB_APP_API_URL', 'https://api.github.com'),
    webBase: base('GITHUB_APP_WEB_URL', 'https://github.com'),
  };
}

const SHAPES: { value: keyof AppConfig; shape: RegExp; problem: string }[] = [
  { value: 'supabaseUrl', shape: /^https:\/\/\S+$/, problem: 'is not an https URL' },
  {
    value: 'supabaseAnonKey',
    shape: /^(sb_publishable_.+|[^.]*\.[^.]*\.[^.]*)$/,
    problem: 'is neither a publishable key nor a three-segment JWT',
  },
  {
    value: 'analyticsKey',
    shape: new RegExp(`^${ANALYTICS_KEY_PREFIX}[A-Za-z0-9]+$`),
    problem: `is not a ${ANALYTICS_KEY_PREFIX} project key`,
  },
  { value: 'analyticsHost', shape: /^https:\/\/\S+$/, problem: 'is not an https URL' },
  { value: 'githubAppSlug', shape: /^[a-z0-9][a-z0-9-]*$/, problem: 'is not a GitHub App URL name' },
  {
    value: 'githubAppClientId',
    shape: new RegExp(`^${GITHUB_CLIENT_ID_PREFIX}[A-Za-z0-9.]{8,}$`),
    problem: 'is not a GitHub App client id',
  },
  {
    value: 'githubAppClientSecret',
    shape: /^[0-9a-f]{40}$/,
    problem: 'is not a 40-character client secret',
  },
];

/** What is wrong with the configured values, so that a half-pasted one is found at start and not at a call. */
export function validateAppConfig(config: Partial<AppConfig> = appConfig): string[] {
  return SHAPES.filter(({ value, shape }) => !shape.test(config[value] ?? '')).map(
    ({ value, problem }) => `${value} ${problem}`,
  );
}
