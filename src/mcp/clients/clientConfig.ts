import { isRecord, parseJson } from '@workmosaic/shared';
import type { McpConnection, McpTarget } from '../../bridge/channels/mcp.ts';

/** How an AI client starts the bridge. */
export interface ServerEntry {
  /** Absolute: Claude Desktop starts its servers with a minimal search path. */
  command: string;
  args: string[];
}

type Config = Record<string, unknown>;
const UNREADABLE = { ok: false, error: 'config_unreadable' } as const;

export const entryKeyFor = (target: McpTarget) => (target === 'team' ? 'workmosaic-team' : 'workmosaic');

/** Null for a text that doesn't parse: the person has to repair it, and it must not be overwritten. */
function parseConfig(text: string | null): Config | null {
  const config = text?.trim() ? parseJson(text) : {};
  return isRecord(config) ? config : null;
}

const serversOf = (config: Config | null): Config => (isRecord(config?.mcpServers) ? config.mcpServers : {});
const textWith = (config: Config, mcpServers: Config) =>
  `${JSON.stringify({ ...config, mcpServers }, null, 2)}\n`;

export function mergeClaudeConfig(text: string | null, entry: ServerEntry, key: string) {
  const config = parseConfig(text);
  if (!config) return UNREADABLE;
  return { ok: true, text: textWith(config, { ...serversOf(config), [key]: entry }) } as const;
}

export function removeClaudeConfigEntry(text: string | null, key: string) {
  const config = parseConfig(text);
  if (!config) return UNREADABLE;
  const { [key]: removed, ...others } = serversOf(config);
  if (removed === undefined) return { ok: true, changed: false } as const;
  return { ok: true, changed: true, text: textWith(config, others) } as const;
}

/** An entry with an `env` was written by an old version and is out of date, even with the right command. */
function entryMatches(stored: unknown, current: ServerEntry): boolean {
  if (!isRecord(stored)) return false;
  const found = [stored.command, stored.args ?? [], stored.env ?? {}];
  return JSON.stringify(found) === JSON.stringify([current.command, current.args, {}]);
}

export function connectionIn(text: string | null, current: ServerEntry, key: string): McpConnection {
  const stored = serversOf(parseConfig(text))[key];
  if (!stored) return 'no';
  return entryMatches(stored, current) ? 'yes' : 'stale';
}

const posixQuote = (word: string) =>
  /^[\w./=-]+$/.test(word) ? word : `"${word.replace(/["\\$`]/g, '\\$&')}"`;

/**
 * Quotes for PowerShell. A word with a backslash is quoted too, or Git Bash would drop the backslash. Backslashes at
 * the end are doubled, or they would escape the closing quote.
 */
const winQuote = (word: string) =>
  /^[\w.:/=-]+$/.test(word) ? word : `"${word.replace(/[`$"]/g, '`$&').replace(/\\+$/, '$&$&')}"`;

export function buildClaudeCodeOneLiner({ command, args }: ServerEntry, key: string, os: string): string {
  const words = ['claude', 'mcp', 'add', '--scope', 'user', key, '--', command, ...args];
  return words.map(os === 'win32' ? winQuote : posixQuote).join(' ');
}
