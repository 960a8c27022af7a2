import type { DayRange, Outcome } from '@workmosaic/shared';

/** The ticket that a row of the timeline was linked to. */
export interface TicketLink {
  block_id: string;
  /** Short, as the tracker shows it. */
  item_key: string;
  item_url?: string | null;
  /** What an unlink removes. */
  group_key: string;
}

/** A site, team or account at a source: what one connection reads from. */
export interface Workspace {
  id: string;
  name: string;
  url: string;
}

/** Where the code host's app is installed. Without an installation it reads nothing, and no request fails. */
export interface SourceAccess {
  installations: number;
  suspended: number;
}

/** One connected source, as it is stored. Times are epoch milliseconds. */
export interface ConnectionRecord {
  source: string;
  workspace?: Workspace;
  needs_reconnect?: boolean;
  connected_at?: number;
  last_error?: 'reconnect_required' | 'sync_failed' | null;
  access?: SourceAccess;
  last_synced_at?: number;
  item_count?: number;
}

export interface SourceConnection extends ConnectionRecord {
  /** No sync has succeeded within a day. */
  stale: boolean;
}

export interface WorkItemsState {
  success: boolean;
  connections: SourceConnection[];
  /** The items that tasks are compared with. */
  pool: { count: number; hash: string };
  /** By source, where its app is installed. */
  installUrls?: Record<string, string>;
  error?: string;
}

/** `workspaces` comes with the errors "choose_workspace" and "no_workspace". */
export type ConnectReply =
  | { success: true; workspace: Workspace; notice?: 'token_replaced' }
  | { success: false; error: string; workspaces?: Workspace[] };

/** Requests about tickets and their links to tasks. */
export interface WorkItemsChannels {
  'workItems:linksForRange': (range: DayRange) => { success: boolean; links: TicketLink[]; error?: string };
  'workItems:unlinkGroup': (group: { groupKey: string }) => Outcome<{ changed: number }>;
  'workItems:getState': () => WorkItemsState;
  /** May take minutes: it waits for the person's sign-in in the browser. */
  'workItems:connect': (choice: { source: string; workspaceId?: string }) => ConnectReply;
  'workItems:disconnect': (choice: { source: string }) => Outcome;
  'workItems:sync': () => Outcome;
}
