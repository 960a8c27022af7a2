import { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { TIMED_OUT, within } from '../../utils/within.ts';
import { inTurn } from './inTurn.ts';
import { startLoopback } from './loopback.ts';
import { createOAuthProvider, type OAuthProvider } from './oauthProvider.ts';
import { ReconnectRequired } from './signInErrors.ts';
import { parseToolResult } from './toolResult.ts';
import { MCP_CALL_TIMEOUT_MS, type VendorClient, type VendorClientOptions } from './vendorClient.ts';
import { createVendorRequests } from './vendorRequests.ts';

export interface McpClientOptions extends VendorClientOptions {
  /** The vendor's MCP endpoint. */
  url: string;
  scope?: string;
  clientName?: string;
}

export interface McpClient extends VendorClient {
  callTool(name: string, args?: Record<string, unknown>): Promise<unknown>;
  /** For a developer who wants to know what a vendor offers. */
  listTools(): Promise<unknown[]>;
}

type Connection = ReturnType<typeof prepareConnection>;

/** A client of a vendor's hosted MCP server, where this program registers itself at each sign-in. */
export function createMcpClient(given: McpClientOptions): McpClient {
  const options = { clientName: 'Workmosaic', timeoutMs: MCP_CALL_TIMEOUT_MS, ...given };
  let connection: Connection | null = null;

  async function withTimeLimit<Answer>(work: Promise<Answer>): Promise<Answer> {
    const answer = await within(options.timeoutMs, work, options.clock);
    if (answer === TIMED_OUT) throw new Error('timed_out');
    return answer;
  }

  /** Any call may spend the refresh token. */
  function callInTurn<Answer>(
    { provider, requests }: Connection,
    call: () => Promise<Answer>,
  ): Promise<Answer> {
    const turn = inTurn(options.tokenStore.key(options.source), async () => {
      await provider.reload();
      return withTimeLimit(call());
    });
    return turn.catch((error: unknown) => Promise.reject(requests.explain(error)));
  }

  async function callClient<Answer>(call: (client: Client) => Promise<Answer>): Promise<Answer> {
    const used = connection;
    if (!used) throw new Error('not_connected');
    return callInTurn(used, () => call(used.client));
  }

  async function close(): Promise<void> {
    const closed = connection;
    connection = null;
    await closed?.close();
  }

  async function attach(provider: OAuthProvider): Promise<void> {
    const next = prepareConnection(options, provider);
    try {
      await callInTurn(next, next.open);
      connection = next;
    } catch (error) {
      await next.close();
      throw error;
    }
  }

  /**
   * Returns the connection of a server that wants no sign-in. For any other server the MCP library opens the browser;
   * the answer is then null, and the new tokens are stored.
   */
  async function signIn(abandonMs?: number): Promise<Connection | null> {
    const provider = await createOAuthProvider({ ...options, interactive: true });
    const loopback = await startLoopback({
      abandonMs,
      expectedState: provider.expectedState,
      timers: options.clock,
    });
    provider.setRedirectUrl(loopback.url);
    const probe = prepareConnection(options, provider);
    let isConnected = false;
    try {
      isConnected = await withTimeLimit(probe.open()).then(
        () => true,
        (error: unknown) => (error instanceof UnauthorizedError ? false : Promise.reject(error)),
      );
      if (isConnected) return probe;
      const code = await loopback.code;
      await withTimeLimit(probe.transport.finishAuth(code));
      return null;
    } finally {
      if (!isConnected) await probe.close();
      loopback.close();
    }
  }

  return {
    async connect() {
      const provider = await createOAuthProvider({ ...options, interactive: false });
      if (!provider.hasTokens()) throw new ReconnectRequired('no_tokens');
      await attach(provider);
    },

    async connectInteractive({ abandonMs } = {}) {
      await close();
      connection = await signIn(abandonMs);
      // Connects like a sync, which never opens the browser: the listener for the browser's return is closed.
      if (!connection) await attach(await createOAuthProvider({ ...options, interactive: false }));
      return {};
    },

    callTool: async (name, args = {}) =>
      parseToolResult(await callClient((client) => client.callTool({ name, arguments: args }))),
    listTools: async () => (await callClient((client) => client.listTools())).tools,
    close,
  };
}

function prepareConnection(options: McpClientOptions & { clientName: string }, provider: OAuthProvider) {
  const endpoint = new URL(options.url);
  const requests = createVendorRequests(endpoint, options.fetch ?? fetch);
  const transport = new StreamableHTTPClientTransport(endpoint, {
    authProvider: provider,
    fetch: requests.fetch,
  });
  const client = new Client({ name: options.clientName, version: '1' }, { capabilities: {} });
  return {
    provider,
    requests,
    transport,
    client,
    open: () => client.connect(transport),
    async close() {
      requests.close();
      await client.close().catch(ignore);
    },
  };
}

function ignore(): void {}
