import type { OAuthClientProvider, OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { DEFAULT_CALLBACK_PATH, makeOAuthState } from './loopback.ts';
import { ReconnectRequired } from './signInErrors.ts';
import type { VendorClientOptions } from './vendorClient.ts';

/** The stored credential, each member as the vendor sent it. */
interface SignInState {
  client?: OAuthClientInformationMixed;
  tokens?: OAuthTokens;
  redirect_url?: string;
}

export interface OAuthProviderOptions
  extends Pick<VendorClientOptions, 'source' | 'tokenStore' | 'openExternal'> {
  interactive: boolean;
  clientName: string;
  scope?: string;
}

export interface OAuthProvider extends OAuthClientProvider {
  setRedirectUrl(url: string): void;
  expectedState(): string | undefined;
  hasTokens(): boolean;
  /** Reads the stored credential again, because another client may have renewed it. */
  reload(): Promise<void>;
}

/**
 * What the MCP library asks about one source's credential. A sync works with what is stored and never opens the
 * browser. A sign-in offers nothing that is stored: the registration names an earlier port, and the tokens have failed.
 */
export async function createOAuthProvider(options: OAuthProviderOptions): Promise<OAuthProvider> {
  const { source, tokenStore, interactive, scope } = options;
  const load = () => tokenStore.load(source) as Promise<SignInState | null>;
  // A sign-in loads the credential too, only to fail here, before the browser opens, when no tokens could be stored.
  const storedAtStart = await load();
  let held: SignInState = (!interactive && storedAtStart) || {};
  let state: string | undefined;
  let verifier: string | undefined;
  let discovery: OAuthDiscoveryState | undefined;

  /** A sync writes only over the tokens that it started from: else it would undo a disconnect or a new sign-in. */
  async function save(change: SignInState): Promise<void> {
    const startedFrom = identityOf(held);
    held = { ...held, ...change };
    await tokenStore.update(source, (stored: SignInState | null) => {
      const mayWrite = interactive || (stored !== null && identityOf(stored) === startedFrom);
      return mayWrite ? { ...stored, ...change } : null;
    });
  }

  const redirectUrl = () => held.redirect_url ?? `http://127.0.0.1${DEFAULT_CALLBACK_PATH}`;

  return {
    get redirectUrl() {
      return redirectUrl();
    },
    get clientMetadata() {
      return {
        client_name: options.clientName,
        redirect_uris: [redirectUrl()],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        token_endpoint_auth_method: 'none',
        ...(scope && { scope }),
      };
    },
    state() {
      state = makeOAuthState();
      return state;
    },
    clientInformation() {
      if (!interactive && !held.client) throw new ReconnectRequired('not_registered');
      return held.client;
    },
    saveClientInformation: (client) => save({ client, redirect_url: redirectUrl() }),
    tokens: () => held.tokens,
    // Saves the tokens with the registration they were issued to: another sign-in may have stored its own meanwhile.
    saveTokens: (tokens) => save({ ...held, tokens }),
    saveCodeVerifier(given) {
      verifier = given;
    },
    codeVerifier() {
      if (verifier === undefined) throw new Error('no_code_verifier');
      return verifier;
    },
    async redirectToAuthorization(url) {
      if (!interactive) throw new ReconnectRequired('authorization_required');
      await options.openExternal(url.href);
    },
    async invalidateCredentials(what) {
      const covers = (part: typeof what) => what === 'all' || what === part;
      if (covers('verifier')) verifier = undefined;
      if (covers('discovery')) discovery = undefined;
      if (covers('client')) await save({ client: undefined });
      if (covers('tokens')) await save({ tokens: undefined });
    },
    saveDiscoveryState(given) {
      discovery = given;
    },
    discoveryState: () => discovery,

    setRedirectUrl(url) {
      held = { ...held, redirect_url: url };
    },
    expectedState: () => state,
    hasTokens: () => Boolean(held.tokens?.access_token),
    async reload() {
      held = (await load()) ?? {};
    },
  };
}

function identityOf({ tokens }: SignInState): string | undefined {
  return tokens?.refresh_token ?? tokens?.access_token;
}
