import { extractUserFromJwt } from '@workmosaic/shared';
import { io } from 'socket.io-client';
import { describe, expect, it, vi } from 'vitest';
import { eventually, startTestLink, type TestLinkOptions } from '../../tests/extensionLink.ts';
import { createTestBackend } from '../../tests/localAccounts.ts';
import type { AuthManager, AuthManagerNeeds } from '../auth/authManager.ts';
import type { AccountSession } from '../bridge/channels/auth.ts';
import type { OsName } from '../platform/platform.ts';
import type { ScriptedExtensionOptions } from './testing/scriptedExtension.ts';

const backend = createTestBackend();
const PASSWORD = 'correct horse';
let people = 0;

/** A program whose person has signed up, with its local server for extensions. */
async function signedUp(needs?: Partial<AuthManagerNeeds>, options?: TestLinkOptions) {
  people += 1;
  const program = await backend.program(needs);
  await program.auth.signUp(`person-${people}@example.com`, PASSWORD);
  const link = await startTestLink({ account: program.auth, clock: backend.clock, ...options });
  return { ...program, ...link };
}

/** When a spent refresh token is used again, the backend ends every session that came from it. */
async function endSession(auth: AuthManager): Promise<void> {
  const { refresh_token } = auth.getSession()!;
  await auth.refreshSession();
  await backend.clock.advanceTo(backend.clock.now() + 60_000);
  await fetch(`${backend.url()}/auth/v1/token?grant_type=refresh_token`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ refresh_token }),
  });
  await auth.refreshSession();
  expect(auth.isSessionDead()).toBe(true);
}

const pushesTo = ({ messages }: { messages: { event: string }[] }) =>
  messages.filter(({ event }) => event === 'auth:sessionPush').length;

describe.each(['socket', 'polling'] as const)('an extension by %s', (transport) => {
  it('gets a session of its own, which outlives the refreshes of the other', async () => {
    const { auth, connect } = await signedUp();
    const extension = await connect({ transport });
    await eventually(() => expect(extension.session).toBeTruthy());
    const session = extension.session as AccountSession;
    expect(session.user?.id).toBe(auth.getCurrentUser()?.id);
    expect(session.refresh_token).not.toBe(auth.getSession()?.refresh_token);

    expect(await auth.refreshSession()).toBe(true);
    const renewed = await fetch(`${backend.url()}/auth/v1/token?grant_type=refresh_token`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ refresh_token: session.refresh_token }),
    });
    expect(renewed.status).toBe(200);
  });

  it('hears of the sign-out and takes nobody back in', async () => {
    const { auth, connect, server } = await signedUp();
    const extension = await connect({ transport });
    await eventually(() => expect(extension.session).toBeTruthy());
    const kept = extension.session;

    await auth.signOut();
    const told = extension.next('auth:sessionPush');
    server.broadcastAuthSession(null, 'logout');
    if (transport === 'polling') await extension.poll();
    expect((await told).payload).toMatchObject({ session: null, reason: 'logout' });

    const other = await connect({ transport, session: kept });
    await other.updateSettings({ theme: 'light' });
    expect([auth.hasSession(), pushesTo(other)]).toEqual([false, 0]);
  });

  it('brings back a program whose session died', async () => {
    const { auth, connect } = await signedUp();
    const first = await connect({ transport });
    await eventually(() => expect(first.session).toBeTruthy());
    const userId = auth.getCurrentUser()?.id;
    await endSession(auth);

    await connect({ transport, session: first.session });
    await eventually(() => expect(auth.hasValidSession()).toBe(true));
    expect(auth.getCurrentUser()?.id).toBe(userId);
  });
});

describe.each(['socket', 'polling'] as const)('an account that an extension brings by %s', (transport) => {
  /** Two accounts, and the program of the second, whose person answers when the test says so. */
  async function twoAccounts() {
    const stranger = (await signedUp()).auth.getSession()!;
    const questions: { message: string; answer(button: number): void }[] = [];
    const ask = ({ message }: { message: string }) =>
      new Promise<number>((answer) => questions.push({ message, answer }));
    const program = await signedUp({ dialogs: { ask } });
    const { auth, connect } = program;
    const own = auth.getSession()!;
    /** The extension says of every session that it is the person's own. */
    const offer = async (session: AccountSession = stranger) => {
      const extension = await connect({ transport });
      backend.network.requests = [];
      await extension.send('auth:sessionFromExtension', { session: { ...session, user: own.user } });
      await eventually(() => expect(backend.network.requests.join()).toContain('mint'));
      // Whatever comes of the answer has come by the end of another one.
      await auth.mintSession(session.access_token);
    };
    const asks = (count: number) => eventually(() => expect(questions).toHaveLength(count));
    const isSignedInAs = ({ user }: AccountSession) =>
      eventually(() => expect(extractUserFromJwt(auth.getSession()!.access_token)?.id).toBe(user?.id));
    return { ...program, stranger, own, questions, offer, asks, isSignedInAs };
  }

  it('is taken if the person agrees, who is asked once until they sign in or out', async () => {
    const { auth, userDataDir, stranger, own, questions, offer, asks, isSignedInAs } = await twoAccounts();
    await offer();
    await asks(1);
    expect(questions[0].message).toBe(`Sign in as ${stranger.user?.email}?`);
    await offer();
    questions[0].answer(1);
    await offer();
    // A newer session of the person's own account is no answer to the question.
    await offer(own);
    await offer();
    const ask = vi.fn(async () => 0);
    const restarted = await backend.program({ userDataDir, dialogs: { ask } });
    await restarted.auth.adoptExternalSession(stranger);
    expect(ask).not.toHaveBeenCalled();
    await asks(1);
    await isSignedInAs(own);

    await auth.signIn(own.user!.email!, PASSWORD);
    await offer();
    await asks(2);
    await offer(own);
    questions[1].answer(0);
    await isSignedInAs(stranger);
  });

  it("isn't taken once the person has signed in otherwise", async () => {
    const { auth, own, questions, offer, asks, isSignedInAs } = await twoAccounts();
    await offer();
    await asks(1);
    await auth.signIn(own.user!.email!, PASSWORD);
    questions[0].answer(0);
    await offer();
    await asks(2);
    await isSignedInAs(own);
  });

  it('is asked about also where nobody is signed in any more', async () => {
    const { auth, connect, stranger, own, questions, offer, asks, isSignedInAs } = await twoAccounts();
    const kept = (await auth.mintSession())!;
    await endSession(auth);
    await connect({ transport, session: { ...stranger, user: own.user } });
    await asks(1);
    questions[0].answer(1);
    await auth.signOut();
    await offer(kept);
    await asks(2);
    expect(auth.hasSession()).toBe(false);
    questions[1].answer(0);
    await isSignedInAs(own);
  });

  it('is not taken while the backend does not say whose it is', async () => {
    const { own, offer, asks, isSignedInAs } = await twoAccounts();
    backend.network.fault = (path) => (path.includes('mint') ? 'error' : undefined);
    await offer();
    await asks(0);
    await isSignedInAs(own);
  });
});

it.each([
  { case: 'a session that renews itself', offer: {}, sent: 0 },
  { case: 'a session from before extensions had their own', offer: { refresh_token: null }, sent: 1 },
  { case: "somebody else's session", offer: { user: { id: 'somebody' } }, sent: 1 },
])('a socket that comes with $case is sent $sent', async ({ offer, sent }) => {
  const { auth, connect, pushes } = await signedUp();
  const own = (await auth.mintSession())!;
  const extension = await connect({ session: { ...own, ...offer } });
  // The handshake ends when the window has been sent the whole settings.
  const wholeSettings = expect.objectContaining({ blocker_mode: 'strict' });
  await eventually(() => expect(pushes('settings-changed')).toContainEqual(wholeSettings));
  await eventually(() => expect(pushesTo(extension)).toBe(sent));
});

it('sends a new session to everybody at a sign-in, and asks for none without extensions', async () => {
  const { connect, server } = await signedUp();
  backend.network.requests = [];
  await server.mintAndPushToExtensions();
  expect(backend.network.requests).toEqual([]);

  const extensions = [await connect(), await connect({ transport: 'polling' })];
  await eventually(() => expect(pushesTo(extensions[0])).toBe(1));
  const told = extensions[0].next('auth:sessionPush');
  await server.mintAndPushToExtensions();
  await extensions[1].poll();
  await told;
  expect(extensions[0].session).toEqual(extensions[1].session);
});

describe('by requests, whose origin another extension can forge,', () => {
  const people = (os: OsName): TestLinkOptions['people'] => ({
    os,
    tools: { run: async () => ({ code: 1, timedOut: false, stdout: '', stderr: '' }) },
  });
  const ours = 'chrome-extension://ours';

  it.each<[who: string, os: OsName, extension: ScriptedExtensionOptions, gets: boolean]>([
    ['Safari’s on a Mac', 'darwin', { browser: 'Safari' }, true],
    ['one that names Safari’s where there is none', 'win32', { browser: 'Safari' }, false],
    ['one that names ours', 'darwin', { transport: 'polling', id: 'other', forgedOrigin: ours }, false],
    ['one that says it is in Safari', 'darwin', { browser: 'Safari', forgedOrigin: ours }, false],
  ])('%s gets a session: %s, %o, %s', async (_who, os, options, gets) => {
    const { connect, server } = await signedUp({}, { people: people(os), admittedIds: ['ours'] });
    const extension = await connect(options);
    expect(extension.session !== null).toBe(gets);
    await server.mintAndPushToExtensions();
    await extension.poll();
    expect(pushesTo(extension)).toBe(gets ? 2 : 0);
  });

  it('no socket gets one that consists of them', async () => {
    const { url, server, connect } = await signedUp({}, { admittedIds: ['ours'] });
    const [auth, extraHeaders] = [{ apiKey: server.apiKey }, { origin: ours }];
    const socket = io(url, { auth, extraHeaders, transports: ['polling'], forceNew: true });
    const events: string[] = [];
    socket.onAny((event: string, state?: { source?: string }) => events.push(state?.source ?? event));
    socket.emit('settings:handshake', {});
    const other = await connect({ id: 'ours' });
    await eventually(() => expect(pushesTo(other)).toBe(1));
    await server.mintAndPushToExtensions();
    server.broadcastSettingsChange();
    await eventually(() => expect(events).toContain('desktop-app'));
    expect(events).not.toContain('auth:sessionPush');
    socket.disconnect();
  });
});

it('leaves the extension its session when the backend gives none', async () => {
  const { connect } = await signedUp();
  backend.network.fault = (path) => (path.includes('mint') ? 'error' : undefined);
  const extension = await connect({ transport: 'polling' });
  expect([extension.session, pushesTo(extension)]).toEqual([null, 0]);
});

describe('while the backend takes its time', () => {
  /** Holds back every new session until the test releases it. */
  const slowMint = () => {
    let release = () => {};
    const slow = new Promise<void>((resolve) => {
      release = resolve;
    });
    backend.network.requests = [];
    backend.network.fault = (path) => (path.includes('mint') ? slow : undefined);
    const asked = () =>
      eventually(() => expect(backend.network.requests.some((path) => path.includes('mint'))).toBe(true));
    return { release, asked };
  };

  it('an extension misses no change, and gets no session of somebody who left', async () => {
    const { auth, connect, manager } = await signedUp();
    const { release, asked } = slowMint();
    const connecting = connect({ transport: 'polling' });
    await asked();
    await manager._dispatchSettingsUpdate({ theme: 'light' });
    await auth.signOut();
    release();

    const extension = await connecting;
    await extension.poll();
    expect([extension.settings.theme, extension.session]).toEqual(['light', null]);
  });

  it('the pages keep what was changed', async () => {
    const { connect, manager, pushes } = await signedUp();
    const { release, asked } = slowMint();
    await connect();
    await asked();
    await manager._dispatchSettingsUpdate({ theme: 'light' });
    release();
    const wholeSettings = expect.objectContaining({ blocker_mode: 'strict', theme: 'light' });
    await eventually(() => expect(pushes('settings-changed').at(-1)).toEqual(wholeSettings));
  });
});
