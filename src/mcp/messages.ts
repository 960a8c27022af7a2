import type { McpTarget } from '../bridge/channels/mcp.ts';
import type { ToolArguments, ToolReply } from './tools/toolReply.ts';

/** Between the host and the server's process. The host numbers the connections. */
export type ToServer = { connection: number } & (
  | { kind: 'open'; mode: McpTarget }
  | { kind: 'bytes'; bytes: Uint8Array }
  | { kind: 'close' }
  | { kind: 'queryReply'; reply: ToolReply }
);

export type FromServer = { connection: number } & (
  | { kind: 'text'; text: string }
  | { kind: 'close' }
  /** One at a time on each connection. */
  | { kind: 'query'; args: ToolArguments }
);

/** To a process that only runs statements; it answers each with a `ToolReply`. */
export interface QueryRequest {
  mode: McpTarget;
  args: ToolArguments;
  /** After which the process ends itself, should nobody be left to end it. */
  timeLimitMs: number;
}

export const USER_DATA_ARGUMENT = '--user-data';
export const SETTINGS_ARGUMENT = '--settings-file';
/** Makes the bundle a process that only runs statements. */
export const QUERIES_ARGUMENT = '--queries';

export const QUERY_TIME_LIMIT_SEC = 8;
/** For the account's history, which a statement runs on in memory, and for what the statement makes of it. */
export const QUERY_MEMORY_LIMIT_MB = 768;
