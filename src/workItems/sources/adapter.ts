import type { SourceAccess, Workspace } from '../../bridge/channels/workItems.ts';
import type { WorkItem } from '../workItem.ts';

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

/** How one vendor's tickets become work items. It keeps nothing, writes nothing and catches no failure of its client. */
export interface SourceAdapter<Client, Auth = SignInAuth | AppAuth> {
  readonly id: string;
  readonly displayName: string;
  /** From the configuration, which is complete only after the start: read it at each use. */
  readonly auth: Auth;
  /** Lower than the default where items seldom have a body. */
  readonly populatedTitleWords?: number;
  /** Always asks the vendor, and so proves that the credential reads. */
  listWorkspaces(client: Client): Promise<Workspace[]>;
  /** What is assigned to the person: open, or finished lately. */
  listItems(client: Client, workspace: Workspace | undefined, nowMs: number): Promise<WorkItem[]>;
  access?(client: Client): Promise<SourceAccess>;
}
