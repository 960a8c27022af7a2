import type { McpTarget } from '../bridge/channels/mcp.ts';
import type { ToolArguments, ToolReply } from './tools/toolReply.ts';

/** What the host tells the server process. The host numbers the connections. */
export type ToServer = { connection: number } & (
  | { kind: 'open'; mode: McpTarget }
  | { kind: 'bytes'; bytes: Uint8Array }
  | { kind: 'close' }
  | { kind: 'queryReply'; reply: ToolReply }
);

/** What the server process tells the host. */
export type FromServer = { connection: number } & (
  | { kind: 'text'; text: string }
  | { kind: 'close' }
  /** A connection sends its next query only after the reply to the one before. */
  | { kind: 'query'; args: ToolArguments }
);

/** What the host tells a process that only runs statements, which answers each with a `ToolReply`. */
export interface QueryRequest {
  mode: McpTarget;
  args: ToolArguments;
  /** After this time the process ends itself, in case the host is gone and can't end it. */
  timeLimitMs: number;
}

export const USER_DATA_ARGUMENT = '--user-data';
export const SETTINGS_ARGUMENT = '--settings-file';
/** Makes the bundle a process that only runs statements. */
export const QUERIES_ARGUMENT = '--queries';

export const QUERY_TIME_LIMIT_SEC = 8;
/** Covers the copy of the account's history that is held in memory for statements, and a statement's own work. */
export const QUERY_MEMORY_LIMIT_MB = 768;
