import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { ONE_HOUR_MS, PLAYED_CODE_HOST_APP } from '@workmosaic/shared';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { vendorEndpoints } from '../../../backend/endpoints/vendors.ts';
import { startBackend } from '../../../backend/server.ts';
import { answerConsent, playedVendorsAt } from '../../../days/player/connectSource.ts';
import { fillDisk } from '../../utils/testing/fillDisk.ts';
import { JumpingClock } from '../../utils/testing/jumpingClock.ts';
import { aFolder, aGate, NOW } from '../testing/fixtures.ts';
import { createAppTokenClient } from './appTokenClient.ts';
import { revokePair } from './codeHost.ts';
import { createMcpClient } from './mcpClient.ts';
import { createTokenStore, type TokenStore } from './tokenStore.ts';
import { parseToolResult } from './toolResult.ts';
import { MCP_CALL_TIMEOUT_MS } from './vendorClient.ts';

type Source = 'github' | 'linear';
type Meddler = (send: (to?: string) => Promise<Response>) => Promise<Response>;

const RECONNECT = { name: 'ReconnectRequired' };

/** Clients of one played vendor that share a credential. A test can replace the answers to their refreshes. */
async function aVendor(source: Source) {
  const clock = new JumpingClock(NOW);
  const backend = await startBackend({
    port: 0,
    dataFolder: aFolder(),
    now: clock.now,
    modules: [vendorEndpoints],
  });
  onTestFinished(backend.stop);
  const folder = aFolder();
  const encryption = {
    isAvailable: vi.fn(async () => true),
    encrypt: async (text: string) => Buffer.from(text).reverse(),
    decrypt: async (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
  };
  const tokenStore = createTokenStore(folder, encryption);
  const onRefresh = vi.fn<Meddler>((send) => send());
  const onDiscovery = vi.fn<Meddler>((send) => send());
  const browsing: Promise<unknown>[] = [];
  const openExternal = vi.fn(async (url: string) => void browsing.push(answerConsent(url).then(fetch)));
  const base = `${backend.url}/vendors/${source}`;
  const options = {
    ...PLAYED_CODE_HOST_APP,
    source,
    tokenStore,
    openExternal,
    clock,
    url: `${base}/mcp`,
    apiBase: `${base}/api/`,
    oauthBase: `${base}/`,
    callbackPath: '/github/callback',
    headers: {},
    log: () => {},
    fetch: (target: RequestInfo | URL, init?: RequestInit) => {
      const send = (to?: string) => fetch(to ?? target, init);
      if (String(target).includes('.well-known')) return onDiscovery(send);
      return String(init?.body).includes('grant_type=refresh_token') ? onRefresh(send) : send();
    },
  };

  function aClient() {
    const client = source === 'github' ? createAppTokenClient(options) : createMcpClient(options);
    onTestFinished(client.close);
    const read = () => ('request' in client ? client.request('user') : client.callTool('get_workspace'));
    return { ...client, read, sync: () => client.connect().then(read) };
  }

  const vendors = playedVendorsAt(backend.url);
  return {
    options,
    clock,
    tokenStore,
    encryption,
    onRefresh,
    onDiscovery,
    openExternal,
    aClient,
    files: () => readdirSync(folder),
    signIn: () =>
      aClient()
        .connectInteractive()
        .finally(() => Promise.all(browsing)),
    change: (change: Parameters<typeof vendors.change>[1]) => vendors.change(source, change),
    signIns: async () => (await vendors.signIns())[source],
    /** The next refresh reaches the vendor, but its answer is held back until the gate opens. */
    holdRefresh() {
      const gate = aGate();
      onRefresh.mockImplementationOnce((send) => send().finally(gate.pass));
      return gate;
    },
  };
}

const tokensIn = async (tokenStore: TokenStore, source: Source) => {
  const stored = await tokenStore.load(source);
  return stored?.tokens ?? stored;
};

async function signedInAt(source: Source) {
  const vendor = await aVendor(source);
  await vendor.signIn();
  await vendor.change('expire');
  return vendor;
}

describe.each<Source>(['github', 'linear'])('the client of %s', (source) => {
  it('needs the person while nothing readable is stored, and opens no browser by itself', async () => {
    const { aClient, tokenStore, encryption, openExternal } = await aVendor(source);
    await expect(aClient().read()).rejects.toThrow('not_connected');
    await expect(aClient().connect()).rejects.toMatchObject({ ...RECONNECT, code: 'no_tokens' });
    vi.spyOn(encryption, 'encrypt').mockResolvedValue(Buffer.from('from another computer'));
    await tokenStore.save(source, {});
    await expect(aClient().connect()).rejects.toMatchObject({ code: 'no_tokens' });
    expect(openExternal).not.toHaveBeenCalled();
  });

  it('neither signs in nor stores anything without encryption', async () => {
    const { signIn, encryption, tokenStore, files, openExternal } = await aVendor(source);
    encryption.isAvailable.mockResolvedValue(false);
    await expect(signIn()).rejects.toThrow('keychain_unavailable');
    await expect(tokenStore.save(source, {})).rejects.toThrow('keychain_unavailable');
    expect([files(), openExternal.mock.calls]).toEqual([[], []]);
  });

  it('keeps the old tokens when the person declines', async () => {
    const { aClient, tokenStore, openExternal } = await signedInAt(source);
    const before = await tokensIn(tokenStore, source);
    openExternal.mockImplementationOnce(async (url) => void (await fetch(await answerConsent(url, 'deny'))));
    await expect(aClient().connectInteractive()).rejects.toMatchObject({ code: 'oauth_access_denied' });
    expect(await tokensIn(tokenStore, source)).toEqual(before);
  });

  it('refreshes once for several clients at a time', async () => {
    const { aClient, onRefresh, openExternal } = await signedInAt(source);
    await Promise.all([aClient().sync(), aClient().sync(), aClient().sync()]);
    expect([onRefresh.mock.calls.length, openExternal.mock.calls.length]).toEqual([1, 1]);
  });

  it('stays connected when it refreshes on a full disk', async () => {
    const { aClient, change } = await signedInAt(source);
    fillDisk();
    await aClient().sync();
    await change('expire');
    await aClient().sync();
  });

  it('does not bring back a credential that was removed during a refresh', async () => {
    const { aClient, tokenStore, holdRefresh, files } = await signedInAt(source);
    const refresh = holdRefresh();
    const syncing = aClient().sync();
    await refresh.reached;
    tokenStore.remove(source);
    refresh.open();
    await expect(syncing).rejects.toMatchObject(RECONNECT);
    expect(files()).toEqual([]);
  });

  it('does not bring back a credential that was removed while its new tokens were encrypted', async () => {
    const { aClient, tokenStore, encryption, files } = await signedInAt(source);
    vi.spyOn(encryption, 'encrypt').mockImplementationOnce(async (text) => {
      await tokenStore.remove(source);
      return Buffer.from(text).reverse();
    });
    await aClient()
      .sync()
      .catch((error) => expect(error).toMatchObject(RECONNECT));
    expect(files()).toEqual([]);
  });

  it('does not write over a sign-in that was made during a refresh', async () => {
    const { aClient, tokenStore, holdRefresh, signIn } = await signedInAt(source);
    const refresh = holdRefresh();
    const syncing = aClient().sync();
    await refresh.reached;
    const before = await tokensIn(tokenStore, source);
    const signingIn = signIn();
    await expect.poll(() => tokensIn(tokenStore, source), { timeout: 60_000 }).not.toEqual(before);
    const signedIn = await tokenStore.load(source);
    refresh.open();
    await Promise.all([syncing, signingIn]);
    expect(await tokenStore.load(source)).toEqual(signedIn);
  });

  it.each<[string, Meddler]>([
    ['is out of reach', () => Promise.reject(new TypeError('fetch failed'))],
    ['is down', async () => new Response('', { status: 503 })],
    ['limits the rate', async () => Response.json({ error: 'too_many_requests' }, { status: 429 })],
    ['speaks nonsense', async () => new Response('<html>')],
  ])('does not ask for the person when the token endpoint %s', async (_case, meddle) => {
    const { aClient, onRefresh } = await signedInAt(source);
    onRefresh.mockImplementationOnce(meddle);
    await expect(aClient().sync()).rejects.not.toMatchObject(RECONNECT);
    await aClient().sync();
  });

  it('repeats no tokens to another server that the token endpoint redirects to', async () => {
    const received = vi.fn();
    async function aServer(answer: RequestListener) {
      const server = createServer(answer).listen(0, '127.0.0.1');
      onTestFinished(() => void server.close());
      await once(server, 'listening');
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    }
    const elsewhere = await aServer((_request, response) => {
      received();
      response.end('{}');
    });
    const moved = await aServer((_request, response) => {
      response.writeHead(307, { location: elsewhere }).end();
    });
    const { aClient, onRefresh } = await signedInAt(source);
    onRefresh.mockImplementationOnce((send) => send(moved));
    await expect(aClient().sync()).rejects.not.toMatchObject(RECONNECT);
    expect(received).not.toHaveBeenCalled();
    await aClient().sync();
  });

  it('gives up on a vendor that never answers', async () => {
    const { aClient, change, clock } = await signedInAt(source);
    await change('slow');
    const failure = aClient()
      .sync()
      .catch((error) => error);
    await clock.advanceTo(clock.now() + MCP_CALL_TIMEOUT_MS);
    expect(String(await failure)).toMatch(/aborted|timed_out/);
  });
});

describe('the client of the code host', () => {
  it('refreshes five minutes ahead of the expiry, and keeps the login', async () => {
    const { signIn, aClient, clock, onRefresh, tokenStore } = await aVendor('github');
    await signIn();
    for (const [hours, refreshes] of [
      [7.9, 0],
      [7.95, 1],
    ]) {
      clock.set(NOW + hours * ONE_HOUR_MS);
      await aClient().connect();
      expect(onRefresh).toHaveBeenCalledTimes(refreshes);
    }
    expect(await tokenStore.load('github')).toMatchObject({ kind: 'github_app', login: 'ada' });
  });

  it.each([
    [{ refresh_token: null }, 'unauthorized'],
    [{ refresh_expires_at: NOW }, 'refresh_expired'],
    [{ refresh_token: 'spent' }, 'refresh_rejected'],
  ])('needs the person for an expired pair with %j', async (fields, code) => {
    const { aClient, tokenStore } = await signedInAt('github');
    await tokenStore.save('github', { ...(await tokenStore.load('github')), ...fields });
    await expect(aClient().sync()).rejects.toMatchObject({ ...RECONNECT, code });
  });

  it('tells of a pasted token that it replaces, and revokes a pair that it replaces', async () => {
    const { signIn, tokenStore, signIns } = await aVendor('github');
    await tokenStore.save('github', { api_token: 'pasted' });
    expect([await signIn(), await signIn()]).toEqual([{ notice: 'token_replaced' }, {}]);
    await expect.poll(signIns, { timeout: 60_000 }).toBe(1);
  });

  it('renews an expired pair in order to revoke it', async () => {
    const { tokenStore, options, clock, signIns } = await signedInAt('github');
    clock.set(NOW + 9 * ONE_HOUR_MS);
    expect([await revokePair(await tokenStore.load('github'), options), await signIns()]).toEqual([true, 0]);
  });

  it("is unavailable without the app's secret, or with a wrong one", async () => {
    const { options, files } = await aVendor('github');
    for (const clientSecret of ['', 'wrong']) {
      const signingIn = createAppTokenClient({ ...options, clientSecret }).connectInteractive();
      await expect(signingIn).rejects.toMatchObject({ code: 'github_unavailable' });
    }
    expect(files()).toEqual([]);
  });

  it('carries its token to no other origin', async () => {
    const client = createAppTokenClient((await signedInAt('github')).options);
    await client.connect();
    await expect(client.request('//elsewhere.example/user')).rejects.toThrow('cross_origin_request');
  });
});

describe('the MCP client', () => {
  it('keeps its registration when the discovery fails', async () => {
    const { aClient, onDiscovery } = await signedInAt('linear');
    onDiscovery.mockResolvedValueOnce(new Response('', { status: 429 }));
    await expect(aClient().sync()).rejects.not.toMatchObject(RECONNECT);
    await aClient().sync();
  });

  it('needs the person where the vendor has moved to a server that knows nothing of the sign-in', async () => {
    const { aClient, tokenStore } = await aVendor('linear');
    const tokens = { access_token: 'earlier', refresh_token: 'earlier', token_type: 'bearer' };
    await tokenStore.save('linear', { client: { client_id: 'earlier' }, tokens });
    await expect(aClient().sync()).rejects.toMatchObject(RECONNECT);
  });

  it('needs the person where the vendor has come to ask for more than they once allowed', async () => {
    const { options, signIn } = await aVendor('linear');
    await signIn();
    const headers = { 'WWW-Authenticate': 'Bearer error="insufficient_scope", scope="read write"' };
    const refuse: typeof fetch = async (target, init) =>
      String(target) === options.url ? new Response('', { status: 403, headers }) : fetch(target, init);
    await expect(createMcpClient({ ...options, fetch: refuse }).connect()).rejects.toMatchObject(RECONNECT);
  });

  it("needs the person for a refusal in a vendor's own words", async () => {
    const { aClient, onRefresh } = await signedInAt('linear');
    onRefresh.mockResolvedValueOnce(Response.json({ error: 'invalid_token' }, { status: 401 }));
    await expect(aClient().sync()).rejects.toMatchObject(RECONNECT);
  });

  it("lists a server's tools", async () => {
    const client = createMcpClient((await signedInAt('linear')).options);
    onTestFinished(client.close);
    await client.connect();
    expect(await client.listTools()).toMatchObject([{ name: 'get_workspace' }, { name: 'list_issues' }]);
  });

  const texts = (...parts: string[]) => parts.map((text) => ({ type: 'text', text }));

  it.each([
    [{ content: texts('{"a"', ':1}') }, { a: 1 }],
    [{ content: texts('a: 1') }, 'a: 1'],
    [{ content: [{ type: 'image' }] }, null],
    [{ content: texts('{}'), structuredContent: { b: 2 } }, { b: 2 }],
  ])('reads the result %j', (result, value) => {
    expect(parseToolResult(result)).toEqual(value);
  });

  it("keeps a tool's complaint out of the error's message", () => {
    const complaint = { message: 'tool_error', detail: 'No ticket Secret plan' };
    expect(() => parseToolResult({ isError: true, content: texts('No  ticket', 'Secret plan') })).toThrow(
      expect.objectContaining(complaint),
    );
  });
});
