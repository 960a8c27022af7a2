import type { SourceAccess, Workspace } from '../../bridge/channels/workItems.ts';
import type { Ticket } from '../ticket.ts';

export interface ToolCaller {
  callTool(name: string, args?: Record<string, unknown>): Promise<unknown>;
}

export interface ApiReader {
  request(path: string): Promise<unknown>;
}

/** The vendor's hosted MCP server, which lets any client register. */
export interface SignInAuth {
  mode: 'signin';
  url: string;
  scope?: string;
}

/** An app that is registered with the vendor, and the vendor's REST API. */
export interface AppAuth {
  mode: 'app';
  baseUrl: string;
  oauthBase: string;
  headers: Readonly<Record<string, string>>;
  callbackPath: string;
  clientId: string;
  clientSecret: string;
  installUrl?: string;
}

/** Reads one source's tickets in their common form. An adapter keeps no state, and lets its client's failures through. */
export interface SourceAdapter<Client, Auth = SignInAuth | AppAuth> {
  readonly id: string;
  readonly displayName: string;
  /** Read this at each use: it comes from the configuration, which is complete only after the program's start. */
  readonly auth: Auth;
  /** The words that a title needs if its item has no body. Lower than the default where items seldom have one. */
  readonly populatedTitleWords?: number;
  /** Always asks the vendor, which proves that the credential works. */
  listWorkspaces(client: Client): Promise<Workspace[]>;
  /** The items that are assigned to the person and either open or finished lately. `known` are those of the last time. */
  listItems(
    client: Client,
    workspace: Workspace | undefined,
    nowMs: number,
    known: readonly Ticket[],
  ): Promise<Ticket[]>;
  access?(client: Client): Promise<SourceAccess>;
}
