import { randomUUID } from 'node:crypto';
import { isRecord } from '@workmosaic/shared';
import { io, type Socket } from 'socket.io-client';
import { CHROMIUM_EXTENSION_IDS } from '../publishedExtensions.ts';

/** Where extensions look for the program. */
const EXTENSION_PORTS: readonly number[] = Array.from({ length: 11 }, (_, index) => 8080 + index);
/** How long a silent port holds up the search. */
const PORT_SILENCE_MS = 2000;
const SERVER_NAME = 'Workmosaic Desktop Server';

export interface ScriptedExtensionOptions {
  /** Ours polls in Safari, which gives it no socket, and nowhere else. Other extensions may try. */
  transport?: 'socket' | 'polling';
  ports?: readonly number[];
  /** The browser that the extension takes itself to be in. */
  browser?: string;
  claimedBrowser?: string;
  permissions?: object;
  /** The session that the extension is signed in with. */
  session?: object | null;
  /** The id that a Chromium browser knows the extension by. */
  id?: string;
  /** What the extension puts in place of its own origin: it can in its requests, but not for a web socket. */
  forgedOrigin?: string;
}

/**
 * One visit to a page. The person typed or clicked for `inputSeconds`: all the time by default, or not at all where a
 * film played.
 */
export interface Visit {
  url: string;
  title?: string;
  tab?: number;
  extract?: string;
  /** Epoch milliseconds. */
  startMs: number;
  endMs: number;
  inputSeconds?: number;
  mediaSeconds?: number;
  label?: 'focus' | 'distract' | 'unknown';
}

/** What happens on a page: a line appears, written by the person or by somebody else, or a control is clicked. */
export type PageAction = { typed: string } | { received: string } | { clicked: string };

export interface LinkMessage {
  event: string;
  // biome-ignore lint/suspicious/noExplicitAny: each event has a form of its own
  payload: any;
}

/** The HTTP route that stands for each event of a socket. */
const ROUTES: Record<string, string> = {
  'settings:update': '/api/settings/update',
  'activity:entry': '/api/activity-entry',
  'activity:delta': '/api/activity-delta',
  'block:fired': '/api/command/block-fired',
  'unblock:used': '/api/command/use-unblock',
  'window:claimed': '/api/window-claim',
  'open:settings': '/api/open-settings',
  'open:bugReport': '/api/open-bug-report',
  'focus:app': '/api/focus-app',
  'auth:sessionFromExtension': '/api/auth-session',
};

/** The event of a socket that each event found in a poll stands for. */
const PENDING_EVENTS: Record<string, string> = {
  authSession: 'auth:sessionPush',
  claimFocus: 'window:claimFocus',
  demoArm: 'demo:arm',
  demoDisarm: 'demo:disarm',
};

/**
 * Plays the browser extension against the running program, in tests, on recorded days and by hand. Both transports are
 * used in the same way, except that an extension that polls receives messages only when `poll` is called.
 */
export class ScriptedExtension {
  readonly browser: string;
  /** The program's. */
  readonly port: number;
  /** The settings as this extension knows them. */
  settings: Record<string, unknown> = {};
  session: object | null;
  /** The browser that the program takes this extension to be in. */
  resolvedBrowser: string | undefined;
  /** Everything that the program sent, in order. */
  readonly messages: LinkMessage[] = [];
  readonly #options: ScriptedExtensionOptions;
  readonly #address: string;
  readonly #apiKey: string;
  readonly #origin: string;
  readonly #listeners = new Set<(message: LinkMessage) => void>();
  #socket: Socket | null = null;
  #clientId: string | null = null;
  #settingsVersion = 0;

  private constructor(options: ScriptedExtensionOptions, server: { port: number; apiKey: string }) {
    this.#options = options;
    this.browser = options.browser ?? (options.transport === 'polling' ? 'Safari' : 'Google Chrome');
    this.session = options.session ?? null;
    this.port = server.port;
    this.#address = `http://127.0.0.1:${server.port}`;
    this.#apiKey = server.apiKey;
    this.#origin = originIn(this.browser, options.id);
  }

  /** Finds the program, fetches its key and shakes hands. */
  static async connect(options: ScriptedExtensionOptions = {}): Promise<ScriptedExtension> {
    const server = await findServer(options.ports ?? EXTENSION_PORTS);
    const extension = new ScriptedExtension(options, server);
    const { transport = extension.browser.includes('Safari') ? 'polling' : 'socket' } = options;
    if (transport === 'polling') await extension.#shakeHandsByPolling();
    else await extension.#shakeHandsBySocket();
    return extension;
  }

  #introduction() {
    const { claimedBrowser, permissions = { hasAllSitesAccess: true } } = this.#options;
    return {
      extensionInfo: { browser: this.browser, claimedBrowser, permissions },
      authSession: this.session,
    };
  }

  async #shakeHandsBySocket(): Promise<void> {
    const socket = io(this.#address, {
      auth: { apiKey: this.#apiKey },
      transports: ['websocket'],
      extraHeaders: { origin: this.#origin },
      reconnection: false,
      forceNew: true,
    });
    this.#socket = socket;
    socket.onAny((event: string, payload: unknown) => this.#receive({ event, payload }));
    await new Promise<void>((resolve, reject) => {
      socket.once('connect', resolve);
      socket.once('connect_error', reject);
    });
    // The handshake may begin a new day for the program. Its counters then arrive before the answer.
    const answer = this.next(
      ({ event, payload }) => event === 'settings:error' || payload?.source === 'handshake',
    );
    socket.emit('settings:handshake', this.#introduction());
    const { event, payload } = await answer;
    if (event === 'settings:error') throw new Error(payload.error);
  }

  async #shakeHandsByPolling(): Promise<void> {
    const answer = await this.#post('/api/handshake', this.#introduction());
    if (!answer.success) throw new Error(answer.error as string);
    this.#clientId = answer.clientId as string;
    this.#settingsVersion = answer.settingsVersion as number;
    this.#receive({ event: 'settings:fullState', payload: answer });
    if (answer.authSession)
      this.#receive({ event: 'auth:sessionPush', payload: { session: answer.authSession } });
  }

  // --- what the program says ----------------------------------------------------------------------------------

  #receive(message: LinkMessage): void {
    const { event, payload } = message;
    if (event === 'settings:fullState') {
      Object.assign(this.settings, payload.data);
      this.resolvedBrowser = payload.resolvedBrowser ?? this.resolvedBrowser;
    }
    if (event === 'auth:sessionPush') this.session = payload.session;
    this.messages.push(message);
    for (const listener of this.#listeners) listener(message);
  }

  onMessage(listener: (message: LinkMessage) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  get polls(): boolean {
    return this.#socket === null;
  }

  /** Calls the listener when the program ends the connection. */
  onDisconnect(listener: () => void): void {
    this.#socket?.on('disconnect', (reason) => {
      if (reason !== 'io client disconnect') listener();
    });
  }

  /** Waits for the next message with this event, or the next one that fits. */
  next(fits: string | ((message: LinkMessage) => boolean)): Promise<LinkMessage> {
    const isWanted = typeof fits === 'string' ? ({ event }: LinkMessage) => event === fits : fits;
    return new Promise((resolve) => {
      const stop = this.onMessage((message) => {
        if (!isWanted(message)) return;
        stop();
        resolve(message);
      });
    });
  }

  /** Fetches new messages. False when the program has forgotten this extension, which then has to connect again. */
  async poll(): Promise<boolean> {
    const query = new URLSearchParams({
      clientId: this.#clientId ?? '',
      since_version: String(this.#settingsVersion),
    });
    const answer = await this.#ask(`/api/poll?${query}`);
    if (answer.rehandshake) return false;
    this.#settingsVersion = answer.settingsVersion as number;
    if (!answer.changed) return true;
    this.#receive({ event: 'settings:fullState', payload: answer });
    for (const { type, data } of answer.pendingEvents as { type: string; data: unknown }[]) {
      this.#receive({ event: PENDING_EVENTS[type], payload: data });
    }
    return true;
  }

  // --- what the extension says --------------------------------------------------------------------------------

  /** Sends an event as it stands. Only an extension that polls gets an answer. */
  async send(event: string, payload: object = {}): Promise<Record<string, unknown> | undefined> {
    if (this.#socket) {
      this.#socket.emit(event, payload);
      return undefined;
    }
    return this.#post(ROUTES[event], { ...payload, clientId: this.#clientId });
  }

  visit(visit: Visit) {
    const { url, title = '', tab = 1, extract = '', startMs, endMs, mediaSeconds = 0, label } = visit;
    const { inputSeconds = mediaSeconds > 0 ? 0 : (endMs - startMs) / 1000 } = visit;
    return this.send('activity:entry', {
      url,
      tab_id: tab,
      app: this.browser,
      title,
      extract_text: extract,
      focus_start: new Date(startMs).toISOString(),
      focus_end: new Date(endMs).toISOString(),
      input_active_seconds: inputSeconds,
      media_active_seconds: mediaSeconds,
      media_presence: mediaSeconds > 0 && inputSeconds === 0,
      classifier_label: label ?? 'unknown',
    });
  }

  act({ url, tab = 1 }: Pick<Visit, 'url' | 'tab'>, action: PageAction, ts: number) {
    return this.send('activity:delta', {
      url,
      tab_id: tab,
      app: this.browser,
      rows: [{ ts, ...rowOf(action) }],
    });
  }

  block(url: string, reason = 'On your block list') {
    return this.send('block:fired', { source: 'static_blocklist', url, reason });
  }

  spendUnblock() {
    return this.send('unblock:used');
  }

  updateSettings(updates: object) {
    return this.send('settings:update', { updates });
  }

  /** Says that the browser window in front is this extension's. */
  claimWindow(claimId: string) {
    return this.send('window:claimed', { claimId, action: 'claimed' });
  }

  /** Tells the program that the extension leaves. To play a browser that is just closed, stop polling instead. */
  async disconnect(): Promise<void> {
    if (this.#socket) this.#socket.disconnect();
    else await this.#post('/api/disconnect', { clientId: this.#clientId });
  }

  #post(path: string, body: object): Promise<Record<string, unknown>> {
    const origin = this.#options.forgedOrigin ?? this.#origin;
    return this.#ask(path, { method: 'POST', body: JSON.stringify(body), headers: { origin } });
  }

  async #ask(path: string, init: RequestInit = {}): Promise<Record<string, unknown>> {
    const headers = { 'Content-Type': 'application/json', 'x-api-key': this.#apiKey, ...init.headers };
    return (await fetch(this.#address + path, { ...init, headers })).json();
  }
}

/** What a browser says of an extension with each socket and POST; a GET goes without. Only Chromium keeps to one id. */
function originIn(browser: string, id = CHROMIUM_EXTENSION_IDS[0]): string {
  if (browser.includes('Firefox')) return `moz-extension://${randomUUID()}`;
  return browser.includes('Safari') ? `safari-web-extension://${randomUUID()}` : `chrome-extension://${id}`;
}

function rowOf(action: PageAction) {
  if ('clicked' in action) return { kind: 'click', target: action.clicked, role: 'button' };
  if ('typed' in action) return { kind: 'delta', author: 'user', text: action.typed };
  return { kind: 'delta', author: null, text: action.received };
}

/** Finds the program by its name, because other programs may listen on the same ports. */
async function findServer(ports: readonly number[]): Promise<{ port: number; apiKey: string }> {
  for (const port of ports) {
    try {
      // With a single port there is no search to hold up, and a busy computer may take its time.
      const signal = ports.length > 1 ? AbortSignal.timeout(PORT_SILENCE_MS) : null;
      const answer = await fetch(`http://127.0.0.1:${port}/info`, { signal });
      const info: unknown = await answer.json();
      if (isRecord(info) && info.name === SERVER_NAME) return { port, apiKey: String(info.apiKey) };
    } catch {
      // Nothing listens on this port, or another program does.
    }
  }
  throw new Error(`Workmosaic does not answer on the ports ${ports[0]} to ${ports.at(-1)}`);
}
