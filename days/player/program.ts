import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { SignInResult } from '../../src/bridge/channels/auth.ts';
import { type PageAction, ScriptedExtension } from '../../src/localServer/testing/scriptedExtension.ts';
import { type RunningProgram, startWorkmosaic } from '../../src/main/start.ts';
import { createFakePlatform } from '../../src/platform/fake/createFakePlatform.ts';
import type { MenuItem, Platform } from '../../src/platform/platform.ts';
import type { ScriptedDesktop } from '../../src/platform/workbench/scriptedDesktop.ts';
import { createFileKeyEncryption } from '../../src/platform/workbench/secrets.ts';
import { loadSealing } from '../../src/teams/index.ts';
import type { JumpingClock } from '../../src/utils/testing/jumpingClock.ts';

const PASSWORD = 'correct horse battery staple';

export interface ShownNotice {
  /** ISO 8601. */
  at: string;
  title: string;
  body: string;
}

export interface ProgramNeeds {
  desktop: ScriptedDesktop;
  clock: JumpingClock;
  /** The program's files. */
  folder: string;
  home: string;
  /** Gets every notice that the program shows. */
  notices: ShownNotice[];
}

/** The program from its start to its end, and the browsers' extensions that have found it. */
export class PlayedProgram {
  readonly #needs: ProgramNeeds;
  readonly computer: ReturnType<typeof createFakePlatform>;
  readonly #running: RunningProgram;
  readonly #extensions = new Map<string, ScriptedExtension>();
  #tokenAtStart: string | null | undefined;

  private constructor(needs: ProgramNeeds) {
    const { desktop, clock, folder, home, notices } = needs;
    this.#needs = needs;
    this.computer = createFakePlatform({ os: desktop.os, desktop, clock, userData: folder, home });
    const { dialogs, notices: noticeHost } = this.computer.platform;
    const platform: Platform = {
      ...this.computer.platform,
      // The workbench's own, so that it can go on with the folder.
      secrets: createFileKeyEncryption(join(folder, 'secrets.key')),
      dialogs: { ...dialogs, chooseSavePath: async ({ defaultPath }) => savePathFor(defaultPath) },
      notices: {
        ...noticeHost,
        show(notice) {
          notices.push({ at: new Date(clock.now()).toISOString(), title: notice.title, body: notice.body });
          return noticeHost.show(notice);
        },
      },
    };
    /** The person takes the name that is suggested, in their downloads. */
    const savePathFor = (suggested = 'saved') => {
      const { downloads } = platform.app.paths;
      mkdirSync(downloads, { recursive: true });
      return join(downloads, basename(suggested));
    };
    this.#running = startWorkmosaic(platform, { clock, extensionPorts: [0] })!;
  }

  static async start(needs: ProgramNeeds): Promise<PlayedProgram> {
    // It takes real time, which the day's clock would not wait for.
    await loadSealing();
    // The system makes it for a real program.
    mkdirSync(needs.folder, { recursive: true });
    const program = new PlayedProgram(needs);
    await program.#running.started;
    program.#tokenAtStart = program.#refreshToken();
    return program;
  }

  /** Nothing of it goes on, as when a process ends. */
  async quit(): Promise<void> {
    const { desktop, clock } = this.#needs;
    for (const extension of this.#extensions.values()) await extension.disconnect();
    await this.#running.stop();
    desktop.dropListeners();
    clock.dropTimers();
  }

  get services() {
    return this.#running.state.services;
  }

  /** Drops what the windows were shown and the extensions were told, which only tests look at. */
  forgetShown(): void {
    for (const window of this.computer.windows) window.pushes.length = 0;
    for (const extension of this.#extensions.values()) extension.messages.length = 0;
  }

  isBusy(): boolean {
    return this.computer.isRunningTools();
  }

  async ask(channel: string, ...args: unknown[]): Promise<unknown> {
    const { computer } = this;
    const isOneWay = computer.messageChannels().includes(channel);
    return isOneWay ? computer.tell(computer.windows[0], channel, ...args) : computer.ask(channel, ...args);
  }

  clickTray(label: string): void {
    const entries = (items: MenuItem[]): MenuItem[] =>
      items.flatMap((item) => (item.type === 'submenu' ? entries(item.items) : item));
    const entry = entries(this.computer.state.menu).find((item) => 'label' in item && item.label === label);
    if (!entry || !('click' in entry)) throw new Error(`The tray's menu has no entry "${label}"`);
    entry.click?.();
  }

  clickNotice(title: string): void {
    const notice = this.computer.state.notices.findLast((shown) => shown.title === title);
    if (!notice) throw new Error(`No notice "${title}" was shown`);
    notice.onClick?.();
  }

  /** It waits for a file that can't be read, says so and takes no sign-in. */
  isWaitingForFile(): boolean {
    return this.#running.state.unreadableFile !== null;
  }

  isSignedIn(): boolean {
    const { authManager } = this.services;
    return authManager?.hasSession() === true && !authManager.isSessionDead();
  }

  async signOut(): Promise<void> {
    await this.computer.ask('auth:signOut');
  }

  /** Answers the person's id; whoever is new here signs up first. Null when neither works now. */
  async signIn(email: string): Promise<string | null> {
    for (const way of ['auth:signIn', 'auth:signUp']) {
      const result = (await this.computer.ask(way, email, PASSWORD)) as SignInResult;
      if (result.success && result.session?.user) return result.session.user.id;
    }
    return null;
  }

  /** The program asks for a new sign-in when its session has ended. Does nothing while that doesn't work. */
  async signInAgainIfAsked(): Promise<void> {
    const { authManager } = this.services;
    const ended = authManager?.getSessionDeadInfo();
    if (!ended) return;
    // A token that was renewed just before a kill is lost with the program. No other session may end.
    if (this.#refreshToken() !== this.#tokenAtStart) throw new Error('The session ended without a kill');
    await this.signIn(ended.email);
  }

  #refreshToken(): string | null | undefined {
    return this.services.authManager?.getSession()?.refresh_token;
  }

  async set(settings: object): Promise<void> {
    await this.services.settingsManager?.commandRouter.dispatch({
      type: 'SETTINGS_UPDATE',
      updates: settings,
    });
  }

  /** A browser's extension reports a visit that has just ended. */
  async reportVisit(browser: string, visit: Parameters<ScriptedExtension['visit']>[0]): Promise<void> {
    const extension = await this.extensionOf(browser);
    await this.#untilTakenIn('onActivityEntry', () => extension.visit(visit));
  }

  /** A browser's extension reports what has just happened on a page. */
  async reportAction(page: { browser: string; url: string; tab: number }, action: PageAction): Promise<void> {
    const extension = await this.extensionOf(page.browser);
    await this.#untilTakenIn('onActivityDelta', () => extension.act(page, action, this.#needs.clock.now()));
  }

  async reportBlock(url: string): Promise<void> {
    const extension = await this.extensionOf('Google Chrome');
    const { settingsManager } = this.services;
    // Sockets answer nothing, and the block must be stored before the clock jumps on.
    await new Promise<void>((counted) => {
      const stop = settingsManager?.onChange(({ changes }) => {
        if (!changes.today_blocked_count) return;
        stop?.();
        counted();
      });
      void extension.block(url);
    });
  }

  /** Sockets answer nothing, so a report is awaited where the program takes it in. */
  async #untilTakenIn(intake: 'onActivityEntry' | 'onActivityDelta', send: () => unknown): Promise<void> {
    const { taskInference } = this.services;
    if (!taskInference) return;
    await new Promise<void>((arrived) => {
      const take = taskInference[intake];
      taskInference[intake] = (report) => {
        taskInference[intake] = take;
        take.call(taskInference, report);
        arrived();
      };
      void send();
    });
  }

  async extensionOf(browser: string): Promise<ScriptedExtension> {
    return this.#extensions.get(browser) ?? this.#connectExtension(browser);
  }

  async #connectExtension(browser: string): Promise<ScriptedExtension> {
    const { port } = this.services.localServer!;
    const extension = await ScriptedExtension.connect({ ports: [port!], browser });
    extension.onMessage(({ event, payload }) => {
      if (event === 'window:claimFocus') void extension.claimWindow(payload.claimId);
    });
    this.#extensions.set(browser, extension);
    return extension;
  }
}
