import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Response as Reply, Request } from 'express';
import { afterAll, afterEach, beforeAll, vi } from 'vitest';
import type { EndpointModule } from '../backend/backend.ts';
import { endpointModules } from '../backend/endpoints/index.ts';
import { type RunningBackend, startBackend } from '../backend/server.ts';
import { AuthManager, type AuthManagerNeeds } from '../src/auth/authManager.ts';
import type { AuthReason } from '../src/auth/sessionKeeper.ts';
import { JumpingClock } from '../src/main/utils/jumpingClock.ts';

/** What a request meets in place of its answer. `lost` means that it was served and only the answer went missing. */
export type Fault = 'away' | 'error' | 'nonsense' | 'lost' | Promise<void>;

/**
 * The local backend on a clock of the tests, with a network that fails as told. One for a test file: the data client
 * keeps the first address it was given.
 */
export function createTestBackend() {
  const folder = mkdtempSync(join(tmpdir(), 'wm-accounts-'));
  const clock = new JumpingClock(Date.parse('2026-03-10T09:00:00Z'));
  const network = { fault: (_path: string): Fault | undefined => undefined, requests: [] as string[] };
  let backend: RunningBackend;
  let running: AuthManager | undefined;

  const meetFaults: EndpointModule = ({ http }) => {
    http.use(async (request: Request, response: Reply, next) => {
      network.requests.push(request.originalUrl);
      const fault = network.fault(request.originalUrl);
      if (fault instanceof Promise) await fault;
      if (fault === 'away') request.socket.destroy();
      else if (fault === 'error') response.status(503).json({ error: 'overloaded' });
      else if (fault === 'nonsense') response.send('<html>Accept the terms of this network</html>');
      else {
        if (fault === 'lost') response.json = () => response.destroy() as Reply;
        next();
      }
    });
  };

  beforeAll(async () => {
    vi.spyOn(console, 'log').mockImplementation(() => undefined);
    backend = await startBackend({
      port: 0,
      dataFolder: folder,
      now: clock.now,
      modules: [meetFaults, ...endpointModules],
    });
    process.env.SUPABASE_URL = backend.url;
    process.env.SUPABASE_ANON_KEY = backend.anonKey;
  });
  afterEach(() => {
    running?.stopPeriodicRefresh();
    network.fault = () => undefined;
    network.requests = [];
  });
  afterAll(async () => {
    await backend.stop();
    rmSync(folder, { recursive: true, force: true });
  });

  const form = (path: string, fields: Record<string, string>) =>
    fetch(backend.url + path, { method: 'POST', body: new URLSearchParams(fields), redirect: 'manual' });

  return {
    clock,
    network,
    form,
    url: () => backend.url,
    async mailedCode(email: string): Promise<string> {
      const mails = await (
        await fetch(`${backend.url}/mails`, { headers: { accept: 'application/json' } })
      ).json();
      return /\d{6}/.exec(mails.find((mail: { recipient: string }) => mail.recipient === email).text)![0];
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
