import { InvalidGrantError, InvalidTokenError } from '@modelcontextprotocol/sdk/server/auth/errors.js';
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js';
import type { OAuthServerProvider } from '@modelcontextprotocol/sdk/server/auth/provider.js';
import {
  createOAuthMetadata,
  getOAuthProtectedResourceMetadataUrl,
  mcpAuthRouter,
} from '@modelcontextprotocol/sdk/server/auth/router.js';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { OAuthClientInformationFull } from '@modelcontextprotocol/sdk/shared/auth.js';
import type { Request, Router } from 'express';
import type { Backend } from '../backend.ts';
import type { PlayedVendor } from './playedVendor.ts';

export type AddTools = (server: McpServer, vendor: PlayedVendor, query: Request['query']) => void;

/**
 * A vendor's hosted MCP server. The MCP library does registration, PKCE and the protocol. `root` serves addresses that
 * must lie at the top of the host.
 */
export function playMcpVendor({ db }: Backend, root: Router, vendor: PlayedVendor, addTools: AddTools): void {
  const provider = createAuthorizationServer(db, vendor);
  const [issuerUrl, endpoint] = [new URL(vendor.url), new URL(`${vendor.url}/mcp`)];
  const unlimited = { rateLimit: false } as const;
  vendor.routes.use(
    mcpAuthRouter({
      provider,
      issuerUrl,
      authorizationOptions: unlimited,
      tokenOptions: unlimited,
      clientRegistrationOptions: unlimited,
    }),
  );

  // The library's router expects a host of its own. Here it lies under a path, which these answers make known.
  const resourceMetadataUrl = getOAuthProtectedResourceMetadataUrl(endpoint);
  root.get(new URL(resourceMetadataUrl).pathname, (_request, response) => {
    response.json({ resource: endpoint.href, authorization_servers: [vendor.url] });
  });
  root.get(`/.well-known/oauth-authorization-server${vendor.path}`, (_request, response) => {
    response.json({
      ...createOAuthMetadata({ provider, issuerUrl }),
      authorization_endpoint: `${vendor.url}/authorize`,
      token_endpoint: `${vendor.url}/token`,
      registration_endpoint: `${vendor.url}/register`,
    });
  });

  vendor.routes.post(
    '/mcp',
    requireBearerAuth({ verifier: provider, resourceMetadataUrl }),
    async (request, response) => {
      const server = new McpServer({ name: vendor.name, version: '1' });
      addTools(server, vendor, request.query);
      const transport = new StreamableHTTPServerTransport({
        sessionIdGenerator: undefined,
        enableJsonResponse: true,
      });
      response.once('close', () => void server.close());
      await server.connect(transport);
      await transport.handleRequest(request, response, request.body);
    },
  );
  vendor.routes.all('/mcp', (_request, response) => void response.status(405).end());
}

function createAuthorizationServer(db: Backend['db'], vendor: PlayedVendor): OAuthServerProvider {
  const { grants, codes } = vendor;
  db.exec(
    'CREATE TABLE IF NOT EXISTS vendor_clients (client_id TEXT PRIMARY KEY, vendor TEXT NOT NULL, client TEXT NOT NULL)',
  );

  function authorizationOf(code: string, { client_id }: OAuthClientInformationFull) {
    const allowed = codes.get(code);
    if (allowed?.clientId !== client_id) throw new InvalidGrantError('Unknown code');
    return allowed;
  }

  return {
    clientsStore: {
      getClient(clientId) {
        const stored = db
          .prepare('SELECT client FROM vendor_clients WHERE client_id = ? AND vendor = ?')
          .pluck()
          .get(clientId, vendor.id);
        return stored ? JSON.parse(String(stored)) : undefined;
      },
      registerClient(given) {
        // The library has added the client's id by now.
        const client = given as OAuthClientInformationFull;
        db.prepare('INSERT INTO vendor_clients VALUES (?, ?, ?)').run(
          client.client_id,
          vendor.id,
          JSON.stringify(client),
        );
        return client;
      },
    },

    authorize: async ({ client_id }, params, response) =>
      vendor.askConsent(response, { ...params, clientId: client_id }),

    challengeForAuthorizationCode: async (client, code) => authorizationOf(code, client).codeChallenge,

    async exchangeAuthorizationCode(client, code, _verifier, redirectUri) {
      if (authorizationOf(code, client).redirectUri !== redirectUri)
        throw new InvalidGrantError('Another redirect address');
      codes.delete(code);
      return grants.issue(client.client_id);
    },

    async exchangeRefreshToken({ client_id }, token) {
      const tokens = grants.refresh(client_id, token);
      if (!tokens) throw new InvalidGrantError('Spent or revoked');
      return tokens;
    },

    async verifyAccessToken(token) {
      const grant = grants.find(token);
      if (!grant) throw new InvalidTokenError('Expired or revoked');
      // The library would compare with the real time, but the backend's clock may show another day.
      return { token, clientId: grant.client_id, scopes: [], expiresAt: Number.POSITIVE_INFINITY };
    },
  };
}
