import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Bounds } from '../platform.ts';
import { DevTools, type Params } from './devtools.ts';

export interface BrowserOptions {
  program: string;
  dataFolder: string;
  /** Without a display the windows exist all the same; nobody sees them but the control page and tests. */
  headless: boolean;
  /** The host name of the program's pages, and where it leads. */
  pagesHost: string;
  pagesPort: number;
  windowSize: { width: number; height: number };
}

/** One page in one window of the browser. */
export interface BrowserPage {
  readonly targetId: string;
  send<T = Params>(method: string, params?: Params): Promise<T>;
  on<T = Params>(method: string, listener: (params: T) => void): void;
}

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

/** Shown for the moment before the program's page paints, so that no window flashes white. */
const EMPTY_PAGE = 'data:text/html,<title>Workmosaic</title><body style=background:%231a1a1a>';

/** Runs one Chromium, from the first window that is needed to the last one closed. */
export class Browser {
  readonly #options: BrowserOptions;
  #running: Running | null = null;

  constructor(options: BrowserOptions) {
    this.#options = options;
  }

  /** Starts the browser ahead of the first window; harmless when it runs. */
  start(): void {
    this.#ensure();
  }

  async openPage(bounds: Bounds | undefined): Promise<BrowserPage> {
    const running = this.#ensure();
    const spare = running.takeFirstPage();
    if (spare) return spare;
    const { targetId } = await running.devTools.send<{ targetId: string }>('Target.createTarget', {
      url: EMPTY_PAGE,
      newWindow: true,
      ...(bounds && { left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height }),
    });
    return running.page(targetId);
  }

  close(): void {
    this.#running?.close();
    this.#running = null;
  }

  #ensure(): Running {
    if (!this.#running) {
      const running = new Running(this.#options, () => {
        if (this.#running === running) this.#running = null;
      });
      this.#running = running;
    }
    return this.#running;
  }
}

class Running {
  readonly devTools: DevTools;
  readonly #process: ChildProcess;
  readonly #pages = new Map<string, AttachedPage>();
  readonly #awaited = new Map<string, (page: AttachedPage) => void>();
  #firstPage: Promise<BrowserPage> | null;

  constructor(options: BrowserOptions, onExit: () => void) {
    this.#process = launch(options);
    this.devTools = new DevTools(this.#process);
    this.#process.on('error', onExit);
    this.#process.on('exit', () => {
      onExit();
      for (const page of this.#pages.values()) page.emit('gone', {});
    });

    let resolveFirst: (page: BrowserPage) => void = () => undefined;
    this.#firstPage = new Promise((resolve) => {
      resolveFirst = resolve;
    });
    this.devTools.on<{ sessionId: string; targetInfo: TargetInfo }>('Target.attachedToTarget', (event) => {
      const { targetId, type } = event.targetInfo;
      if (type !== 'page') return;
      const page = new AttachedPage(this.devTools, targetId, event.sessionId);
      if (this.#pages.size === 0) resolveFirst(page);
      this.#pages.set(targetId, page);
      this.#awaited.get(targetId)?.(page);
      this.#awaited.delete(targetId);
    });
    this.devTools.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => {
      this.#pages.get(targetId)?.emit('gone', {});
      this.#pages.delete(targetId);
    });
    this.devTools.on<{ targetId: string }>('Target.targetCrashed', (event) => {
      this.#pages.get(event.targetId)?.emit('crashed', event);
    });
    this.devTools.onSessionEvent((method, params, sessionId) => {
      for (const page of this.#pages.values()) if (page.sessionId === sessionId) page.emit(method, params);
    });
    const ignore = () => undefined;
    this.devTools.send('Target.setDiscoverTargets', { discover: true }).catch(ignore);
    this.devTools
      .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true })
      .catch(ignore);
  }

  /** The window that the browser opened by itself, once. */
  takeFirstPage(): Promise<BrowserPage> | null {
    const first = this.#firstPage;
    this.#firstPage = null;
    return first;
  }

  page(targetId: string): Promise<BrowserPage> {
    const page = this.#pages.get(targetId);
    if (page) return Promise.resolve(page);
    return new Promise((resolve) => this.#awaited.set(targetId, resolve));
  }

  close(): void {
    this.devTools.send('Browser.close').catch(() => undefined);
  }
}

class AttachedPage implements BrowserPage {
  readonly targetId: string;
  readonly sessionId: string;
  readonly #devTools: DevTools;
  readonly #listeners = new Map<string, ((params: never) => void)[]>();

  constructor(devTools: DevTools, targetId: string, sessionId: string) {
    this.#devTools = devTools;
    this.targetId = targetId;
    this.sessionId = sessionId;
  }

  send<T = Params>(method: string, params?: Params): Promise<T> {
    return this.#devTools.send<T>(method, params, this.sessionId);
  }

  on<T = Params>(method: string, listener: (params: T) => void): void {
    this.#listeners.set(method, [...(this.#listeners.get(method) ?? []), listener]);
  }

  emit(method: string, params: unknown): void {
    for (const listener of this.#listeners.get(method) ?? []) listener(params as never);
  }
}

function launch({
  program,
  dataFolder,
  headless,
  pagesHost,
  pagesPort,
  windowSize,
}: BrowserOptions): ChildProcess {
  const profile = join(dataFolder, 'browser');
  mkdirSync(profile, { recursive: true });
  const args = [
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    `--host-resolver-rules=MAP ${pagesHost}:80 127.0.0.1:${pagesPort}`,
    `--window-size=${windowSize.width},${windowSize.height}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    '--disable-session-crashed-bubble',
    '--hide-crash-restore-bubble',
    // Hidden windows keep the pace of their timers, as the program's own windows do on a desktop.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // The profile holds no password, so the browser need not ask for the person's keychain.
    '--password-store=basic',
    '--use-mock-keychain',
    '--disable-features=Translate,MediaRouter,OptimizationHints,GlobalMediaControls',
  ];
  if (headless) args.push('--headless=new', '--disable-gpu', EMPTY_PAGE);
  else args.push(`--app=${EMPTY_PAGE}`);
  // Chromium refuses its own protection to the superuser; everybody else keeps it.
  if (process.getuid?.() === 0) args.push('--no-sandbox');
  return spawn(program, args, {
    stdio: ['ignore', 'ignore', process.env.WORKBENCH_BROWSER_LOG ? 'inherit' : 'ignore', 'pipe', 'pipe'],
  });
}
