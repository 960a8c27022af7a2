import { messageOf } from '@workmosaic/shared';
import type { Push } from '../../bridge/pushes.ts';
import { Emitter, preventable } from '../emitter.ts';
import type {
  AppWindow,
  Bounds,
  PageProcessDeath,
  Stop,
  TitleBarOverlay,
  WindowEvents,
  WindowOptions,
} from '../platform.ts';
import type { Browser, BrowserPage } from './browser.ts';
import {
  CONNECT_FUNCTION,
  type FromPage,
  RECEIVE_FUNCTION,
  type ScreenFacts,
  SEND_BINDING,
  type ToPage,
} from './messages.ts';
import { answerPageRequests, type PageSchemes } from './pageRequests.ts';
import { EMPTY_PAGE_URL, PAGES_ORIGIN, PAGES_URL } from './pageServer.ts';
import { isUsual, type Surroundings, surroundPage } from './pageSurroundings.ts';
import { Screencast } from './screencast.ts';
import {
  arrangeRealWindow,
  backgroundOf,
  type RealState,
  type Size,
  sizeUnseenWindow,
  zoomRealWindow,
} from './windowPlace.ts';
import { decode, encode } from './wire.ts';

export interface WindowNeeds {
  browser: Browser;
  headless: boolean;
  nextId(): number;
  answer(sender: AppWindow, channel: string, args: unknown[]): Promise<unknown>;
  hear(sender: AppWindow, channel: string, args: unknown[]): void;
  /** Schemes of the program's own, with their answers. */
  pageSchemes: PageSchemes;
  screen(): { workArea: Bounds; bounds: Bounds };
  surroundings(): Surroundings;
  onScreen(facts: ScreenFacts): void;
  onPrefersDark(prefersDark: boolean): void;
  onPageGone(death: PageProcessDeath): void;
  onFocus(window: AppWindow): void;
  /** The person took a window that the program had hidden out of the taskbar. */
  onBroughtBack(window: AppWindow): void;
  /** Anything that the control page shows of a window. */
  onChanged(): void;
  onDestroyed(window: AppWindow): void;
}

/** In the browser's own form, whose names the control page uses. */
export interface PageInput {
  method: 'dispatchMouseEvent' | 'dispatchKeyEvent' | 'insertText';
  params: Record<string, unknown>;
}

/** Reasons of a page's end in the words that the desktop shell uses. */
const deathReasons: Record<string, string> = {
  crashed: 'crashed',
  killed: 'killed',
  oom: 'oom',
  'out of memory': 'oom',
  abnormal: 'abnormal-exit',
  'failed to launch': 'launch-failed',
  'integrity failure': 'integrity-failure',
};

/** Neither a foreign page nor any page's frame gets hold of what the bridge speaks through. */
const KEEP_BRIDGE_FROM_OTHERS = `if (location.origin !== '${PAGES_ORIGIN}' || top !== self) delete globalThis.${SEND_BINDING}`;

/**
 * One window of the program in the browser. The program's side of it answers at once and never waits for the
 * browser; what it decides is carried over in order.
 *
 * The person can close a real window, and no program can refuse that to a browser. So the `close` listeners are
 * asked afterwards: refused, the window opens again when it is still meant to be seen, else with the next
 * `show`.
 */
export class WorkbenchWindow implements AppWindow {
  readonly id: number;
  readonly role: 'main' | 'blocker';
  readonly options: WindowOptions;
  /** When the page that it shows was first drawn. */
  paintedAtMs: number | null = null;
  readonly #needs: WindowNeeds;
  readonly #events = new Emitter<WindowEvents>();
  readonly #screencast = new Screencast();
  #page: Promise<BrowserPage> | null = null;
  #address = '';
  #url = '';
  #loading = false;
  #ready = false;
  #destroyed = false;
  #visible: boolean;
  #focused = false;
  #minimized = false;
  #maximized = false;
  #arranged: Promise<unknown> = Promise.resolve();
  #fullScreen: boolean;
  readonly #size: Size;
  #contentSize: Size;
  #zoom = 1;

  constructor(options: WindowOptions, needs: WindowNeeds) {
    this.#needs = needs;
    this.options = options;
    this.id = needs.nextId();
    this.role = options.role;
    this.#visible = options.show;
    this.#fullScreen = options.fullscreen ?? false;
    const area = needs.screen().workArea;
    this.#size = {
      width: Math.min(options.width ?? 800, area.width),
      height: Math.min(options.height ?? 600, area.height),
    };
    this.#contentSize = this.#frame();
  }

  on<E extends keyof WindowEvents>(event: E, listener: (detail: WindowEvents[E]) => void) {
    return this.#events.on(event, listener);
  }

  once<E extends keyof WindowEvents>(event: E, listener: (detail: WindowEvents[E]) => void) {
    return this.#events.once(event, listener);
  }

  /** Something that happens to the window from outside the browser. */
  emit<E extends keyof WindowEvents>(event: E, detail: WindowEvents[E]): void {
    this.#events.emit(event, detail);
  }

  // --- the page ---------------------------------------------------------------------------------------------

  loadPage({ query = {}, route }: { query?: Record<string, string>; route?: string } = {}): Promise<void> {
    const address = new URL(PAGES_URL);
    for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value);
    if (route !== undefined) address.hash = route;
    this.#address = address.href;
    const isFirstPage = this.#page === null;
    return this.#load((page) =>
      isFirstPage && page.firstUrl === address.href
        ? this.#takeOver(page)
        : page.send('Page.navigate', { url: address.href }),
    );
  }

  /**
   * The browser has been opening this page since the program started. What happened to it before this window was
   * there is made up for; what is still to come arrives by itself.
   */
  async #takeOver(page: BrowserPage): Promise<{ errorText?: string }> {
    const { result } = await page.send<{ result: { value: [url: string, state: string] } }>(
      'Runtime.evaluate',
      {
        expression: '[location.href, document.readyState]',
        returnByValue: true,
      },
    );
    const [url, state] = result.value;
    if (url.startsWith('chrome-error:')) return page.send('Page.navigate', { url: this.#address });
    if (url.startsWith(this.#address)) {
      this.#url = url;
      this.#listen(page);
      if (state === 'complete' && this.#loading) this.#finished();
    }
    return {};
  }

  /** Has the page's bridge say what it kept to itself so far. */
  #listen(page: BrowserPage): void {
    page
      .send('Runtime.evaluate', { expression: `globalThis.${CONNECT_FUNCTION}?.()`, silent: true })
      .catch(() => undefined);
  }

  reload(): void {
    if (!this.#address || this.#destroyed) return;
    // The page may have gone to another route since; a window that lost its page begins anew.
    const loaded = this.#url
      ? this.#load((page) => page.send('Page.reload'))
      : this.#load((page) => page.send('Page.navigate', { url: this.#address }));
    loaded.catch(() => undefined);
  }

  url(): string {
    return this.#url;
  }

  isLoading(): boolean {
    return this.#loading;
  }

  push: Push = (channel, ...[payload]) => this.#say({ kind: 'push', channel, payload });

  /** Settles with the first of the page's load, its failure, and the window's end. */
  async #load(go: (page: BrowserPage) => Promise<{ errorText?: string }>): Promise<void> {
    this.#loading = true;
    const settled = new Promise<void>((resolve, reject) => {
      const stops = [
        this.on('pageFinished', () => settle(resolve)),
        this.on('pageFailed', ({ description, url }) => {
          settle(() => reject(new Error(`${description} (${url})`)));
        }),
        this.on('closed', () => settle(resolve)),
      ];
      const settle = (end: () => void) => {
        for (const stop of stops) stop();
        end();
      };
    });
    this.#withPage(async (page) => {
      const { errorText } = await go(page);
      if (errorText) this.#failed(errorText, this.#address);
    });
    return settled;
  }

  #say(message: ToPage): void {
    if (this.#destroyed || !this.#page) return;
    const text = JSON.stringify(encode(message));
    this.#withPage((page) =>
      page.send('Runtime.evaluate', {
        expression: `globalThis.${RECEIVE_FUNCTION}?.(${text})`,
        silent: true,
      }),
    );
  }

  /** Carries something over to the browser; a window that is gone by then needs it no more. */
  #withPage(work: (page: BrowserPage) => Promise<unknown>): void {
    if (this.#destroyed) return;
    this.#page ??= this.#open();
    this.#page.then(work).catch(() => undefined);
  }

  async #open(): Promise<BrowserPage> {
    const page = await this.#needs.browser.openPage().catch((error: Error) => {
      console.error('[WORKBENCH] The browser shows no window:', error.message);
      this.#page = null;
      this.#failed(error.message, this.#address);
      throw error;
    });
    if (this.#destroyed) {
      page.send('Page.close').catch(() => undefined);
      return page;
    }
    page.on<{ name: string; payload: string }>('Runtime.bindingCalled', ({ payload }) => {
      this.#hear(decode(payload) as FromPage);
    });
    page.on<{ frame: { url: string; urlFragment?: string; parentId?: string; unreachableUrl?: string } }>(
      'Page.frameNavigated',
      ({ frame }) => {
        if (frame.parentId) return;
        if (frame.unreachableUrl) this.#failed('The page cannot be reached', frame.unreachableUrl);
        else this.#url = frame.url === EMPTY_PAGE_URL ? '' : frame.url + (frame.urlFragment ?? '');
        this.#listen(page);
      },
    );
    page.on<{ url: string }>('Page.navigatedWithinDocument', ({ url }) => {
      this.#url = url;
      if (this.#loading) this.#finished();
    });
    page.on('Page.loadEventFired', () => {
      if (this.#url) this.#finished();
    });
    page.on<{ status: string; errorCode: number }>('crashed', ({ status, errorCode }) => {
      this.#needs.onPageGone({
        window: this,
        reason: deathReasons[status] ?? status,
        exitCode: errorCode,
        url: this.#url,
      });
    });
    page.on('gone', () => this.#onRealWindowGone());
    const setUp = [
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      // Otherwise the browser reads a whole script again for every error that is made, thrown or not.
      page.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
      page.send('Runtime.addBinding', { name: SEND_BINDING }),
      page.send('Emulation.setDefaultBackgroundColorOverride', {
        color: backgroundOf(this.options.backgroundColor),
      }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: KEEP_BRIDGE_FROM_OTHERS }),
      answerPageRequests(page, this.#needs.pageSchemes, (url) => this.#mayLoad(url)),
    ];
    this.#arrange(page);
    const surroundings = this.#needs.surroundings();
    if (!isUsual(surroundings)) surroundPage(page, surroundings);
    this.#screencast.follow(page);
    await Promise.all(setUp);
    return page;
  }

  /** Where else than to the program's own pages a page may go is the program's decision. */
  #mayLoad(url: string): boolean {
    if (url.startsWith(`${PAGES_ORIGIN}/`)) return true;
    const leaving = preventable({ url });
    this.#events.emit('navigate', leaving.detail);
    return !leaving.isPrevented();
  }

  #hear(message: FromPage): void {
    switch (message.kind) {
      case 'ask': {
        const { id } = message;
        this.#needs.answer(this, message.channel, message.args).then(
          (value) => this.#answer(id, value),
          (error: unknown) => this.#say({ kind: 'refusal', id, message: messageOf(error) }),
        );
        return;
      }
      case 'tell':
        this.#needs.hear(this, message.channel, message.args);
        return;
      case 'painted':
        this.paintedAtMs = message.atMs;
        this.#needs.onChanged();
        this.#becomeReady();
        return;
      case 'place': {
        if (this.#needs.headless) return;
        const { innerWidth, innerHeight, outerWidth, screen } = message;
        this.#needs.onScreen(screen);
        // The page measures in its zoomed pixels; the window's own width does not change with the zoom.
        this.#resizeContent({
          width: outerWidth,
          height: Math.round((innerHeight * outerWidth) / innerWidth),
        });
        return;
      }
      case 'seen':
        this.#onSeen(message.seen);
        return;
      case 'focus':
        if (this.#needs.headless) return;
        if (message.focused) this.#takeFocus();
        else this.#loseFocus();
        return;
      case 'newWindow':
        this.#events.emit('newWindow', { url: message.url });
        return;
      case 'prefersDark':
        this.#needs.onPrefersDark(message.prefersDark);
        return;
      case 'key': {
        const { kind: _, ...press } = message;
        const pressed = preventable(press);
        this.#events.emit('key', pressed.detail);
        const closes = (press.control || press.meta) && press.key.toLowerCase() === 'w';
        if (!pressed.isPrevented() && (closes || (press.alt && press.key === 'F4'))) this.close();
      }
    }
  }

  #answer(id: number, value: unknown): void {
    try {
      this.#say({ kind: 'answer', id, value });
    } catch (error) {
      this.#say({ kind: 'refusal', id, message: messageOf(error) });
    }
  }

  #finished(): void {
    this.#loading = false;
    this.#needs.onChanged();
    this.#events.emit('pageFinished', undefined);
    this.#becomeReady();
  }

  #failed(description: string, url: string): void {
    this.#loading = false;
    this.#events.emit('pageFailed', { code: -2, description, url });
  }

  #becomeReady(): void {
    if (this.#ready) return;
    this.#ready = true;
    this.#events.emit('ready', undefined);
  }

  // --- the window -------------------------------------------------------------------------------------------

  setZoomFactor(factor: number): void {
    if (factor === this.#zoom || this.#destroyed) return;
    this.#zoom = factor;
    if (this.#page) this.#withPage((page) => this.#scale(page));
  }

  getZoomFactor(): number {
    return this.#zoom;
  }

  contentSize() {
    return { ...this.#contentSize };
  }

  show(): void {
    this.#appear();
    this.focus();
  }

  hide(): void {
    if (this.#destroyed || !this.#visible) return;
    this.#visible = false;
    this.#loseFocus();
    this.#rearrange();
    this.#events.emit('hide', undefined);
  }

  focus(): void {
    if (this.#destroyed || !this.#visible) return;
    this.moveTop();
    this.#takeFocus();
  }

  moveTop(): void {
    if (this.#page && this.#visible) this.#withPage((page) => page.send('Page.bringToFront'));
  }

  minimize(): void {
    if (this.#destroyed || this.#minimized) return;
    this.#minimized = true;
    this.#loseFocus();
    this.#rearrange();
    this.#events.emit('minimize', undefined);
  }

  restore(): void {
    if (this.#destroyed) return;
    const wasMinimized = this.#minimized;
    if (wasMinimized) this.#minimized = false;
    else this.#maximized = false;
    this.#rearrange();
    if (wasMinimized) this.#events.emit('restore', undefined);
  }

  maximize(): void {
    this.#maximized = true;
    this.#rearrange();
  }

  isVisible(): boolean {
    return this.#visible && !this.#destroyed;
  }

  isMinimized(): boolean {
    return this.#minimized;
  }

  isMaximized(): boolean {
    return this.#maximized;
  }

  isFocused(): boolean {
    return this.#focused;
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  setFullScreen(on: boolean): void {
    this.#fullScreen = on;
    this.#rearrange();
  }

  // A browser's window cannot be kept on top or off the taskbar.
  setAlwaysOnTop(on: boolean): void {
    if (on) this.moveTop();
  }
  setSkipTaskbar(): void {}
  setTitleBarOverlay(_overlay: TitleBarOverlay): void {}
  flashFrame(): void {}

  /** The program opens them with every window of a development build; here the person asks with the keys. */
  openDevTools(): void {
    if (process.env.DEBUG) this.toggleDevTools();
  }

  toggleDevTools(): void {
    this.#withPage((page) => page.send('Target.openDevTools', { targetId: page.targetId }));
  }

  close(): void {
    if (this.#destroyed) return;
    const closing = preventable({});
    this.#events.emit('close', closing.detail);
    if (!closing.isPrevented()) this.destroy();
  }

  destroy(): void {
    if (this.#destroyed) return;
    const page = this.#page;
    this.#destroyed = true;
    this.#visible = false;
    this.#focused = false;
    page?.then((open) => open.send('Page.close')).catch(() => undefined);
    this.#needs.onDestroyed(this);
    this.#events.emit('closed', undefined);
  }

  /** Hands every new picture of the page over, as JPEG. */
  watch(watcher: (frame: Uint8Array) => void): Stop {
    return this.#screencast.watch(watcher);
  }

  /** Gives the page's browser a command of its own language: for the control page, tests and measurements. */
  async command<T>(method: string, params?: object): Promise<T> {
    if (!this.#page) throw new Error('The window has no page');
    const page = await this.#page;
    return page.send<T>(method, params as Record<string, unknown>);
  }

  /** Runs an expression in the page and gives its value. */
  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.command<{
      result: { value?: unknown };
      exceptionDetails?: { exception?: { description?: string }; text: string };
    }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Another window took the keyboard; null is one of another program. */
  loseFocusTo(other: AppWindow | null): void {
    if (other !== this) this.#loseFocus();
  }

  #appear(): void {
    if (this.#destroyed) return;
    const wasMinimized = this.#minimized;
    this.#minimized = false;
    if (this.#visible && !wasMinimized) return;
    const wasVisible = this.#visible;
    this.#visible = true;
    if (!this.#page && this.#address) this.reload();
    else this.#rearrange();
    if (!wasVisible) this.#events.emit('show', undefined);
  }

  /** The person minimised the real window, or brought it back. */
  #onSeen(seen: boolean): void {
    if (this.#needs.headless || this.#destroyed) return;
    if (!this.#visible) {
      if (seen) this.#needs.onBroughtBack(this);
    } else if (!seen && !this.#minimized) {
      this.#minimized = true;
      this.#loseFocus();
      this.#events.emit('minimize', undefined);
    } else if (seen && this.#minimized) {
      this.#minimized = false;
      this.#events.emit('restore', undefined);
    }
    this.#needs.onChanged();
  }

  #takeFocus(): void {
    if (this.#focused) return;
    this.#focused = true;
    this.#needs.onFocus(this);
    this.#tellFocus('focus');
  }

  #loseFocus(): void {
    if (!this.#focused) return;
    this.#focused = false;
    this.#tellFocus('blur');
  }

  #tellFocus(event: 'focus' | 'blur'): void {
    // Without a display the browser takes every page for the one in front, and tells none of them.
    if (this.#needs.headless && this.#page) {
      const expression = `dispatchEvent(new FocusEvent('${event}'))`;
      this.#withPage((page) => page.send('Runtime.evaluate', { expression, silent: true }));
    }
    this.#events.emit(event, undefined);
  }

  #onRealWindowGone(): void {
    if (this.#destroyed || !this.#page) return;
    this.#page = null;
    this.#url = '';
    this.#loading = false;
    this.#minimized = false;
    this.#loseFocus();
    this.close();
    if (!this.#destroyed && this.#visible) this.reload();
  }

  /** Carries the window's size and state over to the browser. */
  #rearrange(): void {
    if (this.#needs.headless) this.#resizeContent(this.#frame());
    if (this.#page) this.#withPage(async (page) => this.#arrange(page));
    this.#needs.onChanged();
  }

  /** How large the window is, unless the person resized it. */
  #frame(): Size {
    const { workArea, bounds } = this.#needs.screen();
    if (this.#fullScreen) return bounds;
    return this.#maximized ? workArea : this.#size;
  }

  #resizeContent({ width, height }: Size): void {
    const before = this.#contentSize;
    this.#contentSize = { width, height };
    if (before.width !== width || before.height !== height) this.#events.emit('resize', undefined);
  }

  /** One after the other, and always towards the state that holds by then. */
  #arrange(page: BrowserPage): void {
    this.#arranged = this.#arranged
      .then(async () => {
        if (!this.#needs.headless) await arrangeRealWindow(page, this.#realState(), this.#size);
        await this.#scale(page);
      })
      .catch(() => undefined);
  }

  #realState(): RealState {
    if (!this.#visible || this.#minimized) return 'minimized';
    if (this.#fullScreen) return 'fullscreen';
    return this.#maximized ? 'maximized' : 'normal';
  }

  #scale(page: BrowserPage): Promise<void> {
    const { headless, screen } = this.#needs;
    return headless
      ? sizeUnseenWindow(page, this.#frame(), this.#zoom, screen().bounds)
      : zoomRealWindow(page, this.#zoom);
  }

  /** Tells the page what changed around the computer. */
  adoptSurroundings(): void {
    if (this.#page) this.#withPage(async (page) => surroundPage(page, this.#needs.surroundings()));
  }
}
