import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Response as Reply, Request } from 'express';
import { afterAll, afterEach, beforeAll } from 'vitest';
import type { EndpointModule } from '../backend/backend.ts';
import { endpointModules } from '../backend/endpoints/index.ts';
import { type RunningBackend, startBackend } from '../backend/server.ts';
import { AuthManager, type AuthManagerNeeds } from '../src/auth/authManager.ts';
import type { AuthReason } from '../src/auth/sessionKeeper.ts';
import { JumpingClock } from '../src/utils/testing/jumpingClock.ts';

/**
 * What a request meets in place of its answer. `lost` and `stuck` mean that it was served and only the answer went
 * missing: with the connection, or on one that stays open.
 */
export type Fault =
  | 'away'
  | 'blocked'
  | 'empty'
  | 'error'
  | 'nonsense'
  | 'proxy'
  | 'refused'
  | 'lost'
  | 'stuck'
  | Promise<void>;

/**
 * The local backend on a clock of the tests, with a network that fails as told. One for a test file: the data client
 * keeps the first address it was given.
 */
export function createTestBackend() {
  const folder = mkdtempSync(join(tmpdir(), 'wm-accounts-'));
  const clock = new JumpingClock(Date.parse('2026-03-10T09:00:00Z'));
  const network = {
    fault: (_path: string): Fault | undefined => undefined,
    requests: [] as string[],
    stuckAnswers: 0,
  };
  const tokens = { lifetimeSec: 3600 };
  /** What sign-ins began behind their answers. */
  const deviceLinks: Promise<void>[] = [];
  const linked = () => Promise.all(deviceLinks.splice(0));
  let backend: RunningBackend;
  let running: AuthManager | undefined;

  const meetFaults: EndpointModule = ({ http }) => {
    http.use(async (request: Request, response: Reply, next) => {
      network.requests.push(request.originalUrl);
      const fault = network.fault(request.originalUrl);
      if (fault instanceof Promise) await fault;
      if (fault === 'away') request.socket.destroy();
      else if (fault === 'empty') response.end();
      else if (fault === 'error') response.status(503).json({ error: 'overloaded' });
      else if (fault === 'refused') response.status(401).json({ code: 401, message: 'Invalid JWT' });
      else if (fault === 'proxy') response.status(502).send('<html>Bad gateway</html>');
      else if (fault === 'blocked') response.status(403).send('<html>This site is not allowed</html>');
      else if (fault === 'nonsense') response.send('<html>Accept the terms of this network</html>');
      else {
        if (fault === 'lost') response.json = () => response.destroy() as Reply;
        if (fault === 'stuck') {
          response.json = () => {
            network.stuckAnswers += 1;
            return response;
          };
        }
        next();
      }
    });
  };

  beforeAll(async () => {
    backend = await startBackend({
      port: 0,
      dataFolder: folder,
      now: clock.now,
      accessTokenSec: () => tokens.lifetimeSec,
      modules: [meetFaults, ...endpointModules],
    });
    process.env.SUPABASE_URL = backend.url;
    process.env.SUPABASE_ANON_KEY = backend.anonKey;
  });
  afterEach(async () => {
    network.fault = () => undefined;
    await linked();
    running?.stopPeriodicRefresh();
    network.stuckAnswers = 0;
    tokens.lifetimeSec = 3600;
    network.requests = [];
  });
  afterAll(async () => {
    await backend.stop();
    // A last line of a log may land while the folder is being emptied.
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  });

  const form = (path: string, fields: Record<string, string>) =>
    fetch(backend.url + path, { method: 'POST', body: new URLSearchParams(fields), redirect: 'manual' });

  return {
    clock,
    network,
    tokens,
    form,
    linked,
    url: () => backend.url,
    async mailedCode(email: string): Promise<string> {
      const mails = await (
        await fetch(`${backend.url}/mails`, { headers: { accept: 'application/json' } })
      ).json();
      return /\d{8}/.exec(mails.find((mail: { recipient: string }) => mail.recipient === email).text)![0];
    },
    /** The program on a folder, its start, and what it says of its account from then on. One runs at a time. */
    async program({
      userDataDir = mkdtempSync(join(folder, 'user-')),
      ...needs
    }: Partial<AuthManagerNeeds> = {}) {
      const events: string[] = [];
      running?.stopPeriodicRefresh();
      const auth = new AuthManager({
        userDataDir,
        getDeviceId: () => 'device-1',
        shell: { openExternal: async () => undefined },
        windows: { all: () => [] },
        dialogs: { ask: async () => 1 },
        services: { extensionManager: undefined },
        openUrlInBrowser: async () => ({ ok: true }),
        now: clock.now,
        timers: clock,
        ...needs,
      });
      running = auth;
      const refresh = auth.refreshSession.bind(auth);
      let lastRefresh: Promise<unknown> = Promise.resolve();
      auth.refreshSession = () => {
        const refreshing = refresh();
        lastRefresh = refreshing;
        return refreshing;
      };
      const link = auth.linkDeviceIdToUserSettings.bind(auth);
      auth.linkDeviceIdToUserSettings = (session) => {
        const linking = link(session);
        deviceLinks.push(linking);
        return linking;
      };
      const hasSession = await auth.initialize();
      auth.addAuthCallback((session, reason: AuthReason) =>
        events.push(session?.user?.email ? `${reason} ${session.user.email}` : reason),
      );
      return {
        auth,
        events,
        userDataDir,
        hasSession,
        /** Lets time pass in small steps, with every refresh over before it goes on. */
        async live(durationMs: number): Promise<void> {
          await linked();
          for (const endMs = clock.now() + durationMs; clock.now() < endMs; ) {
            await clock.advanceTo(Math.min(endMs, clock.now() + 1000));
            await lastRefresh;
          }
        },
      };
    },
    /** Goes through the provider's page in the place of a person's browser. */
    async signInAtProvider(authorizeUrl: string, fields: Record<string, string>): Promise<Response> {
      const flow = Object.fromEntries(new URL(authorizeUrl).searchParams);
      const answer = await form('/auth/v1/authorize', { ...flow, ...fields });
      return fetch(answer.headers.get('location')!);
    },
  };
}
