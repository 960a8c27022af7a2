import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { AppWindow, Platform, WindowOptions } from '../platform.ts';

/** A host with somebody who plays its pages and the person at the computer. */
export interface PlayedHost {
  platform: Platform;
  /** Resolves once the page that the window is loading is there. */
  settle(window: AppWindow): Promise<void>;
  page(window: AppWindow): PlayedPage;
  person: PlayedPerson;
  stop(): Promise<void>;
}

export interface PlayedPage {
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Says how the pages' theme came out, a message without an answer. */
  tellTheme(isDark: boolean): Promise<void>;
  /** What has arrived on `navigate-to` since the page loaded. */
  pushes(): Promise<unknown[]>;
  /** Whether the page can show the picture at this address. */
  showsPicture(url: string): Promise<boolean>;
  goTo(url: string): Promise<void>;
  openWindow(url: string): Promise<void>;
  crash(): Promise<void>;
}

export interface PlayedPerson {
  clickTray(label: string): void;
  clickNotice(title: string): void;
  /** Presses a button of the dialog that is open, or types a path and takes it. */
  answer(button: number, path?: string): void;
  launchAgain(argv: string[]): void;
  openAddress(url: string): void;
  lock(on: boolean): void;
  leave(forSec: number): void;
}

/** Real pages take their time on a busy machine. */
export const patience = { timeout: 50_000 };
const SCHEME = 'wm-contract';
const dot = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64');
const mainWindow: WindowOptions = { role: 'main', title: 'Contract', width: 1000, height: 700, show: true };

/** The behaviour that all hosts share. */
export function platformContract(start: () => Promise<PlayedHost>): void {
  vi.setConfig({ testTimeout: 120_000 });
  let host: PlayedHost;
  let platform: Platform;
  beforeAll(async () => {
    host = await start();
    platform = host.platform;
    platform.app.servePages(SCHEME, async (url) =>
      url === `${SCHEME}://icon/My%20App` ? { body: dot, type: 'image/gif' } : null,
    );
  });
  afterAll(() => host.stop());

  async function openPage(options: Partial<WindowOptions> = {}, page?: Parameters<AppWindow['loadPage']>[0]) {
    const window = platform.windows.create({ ...mainWindow, ...options });
    void window.loadPage(page);
    await host.settle(window);
    return window;
  }

  describe('windows', () => {
    it('tells of everything that happens to a window', async () => {
      const window = await openPage({ show: false });
      const events: string[] = [];
      for (const event of ['show', 'hide', 'minimize', 'restore', 'closed'] as const) {
        window.on(event, () => events.push(event));
      }
      const states = () => [window.isVisible(), window.isMinimized(), window.isDestroyed()];

      expect(states()).toEqual([false, false, false]);
      window.show();
      expect(states()).toEqual([true, false, false]);
      window.minimize();
      expect(window.isMinimized()).toBe(true);
      window.restore();
      window.hide();
      expect(states()).toEqual([false, false, false]);
      window.destroy();
      expect(states()).toEqual([false, false, true]);
      expect(events).toEqual(['show', 'minimize', 'restore', 'hide', 'closed']);
    });

    it('closes a window unless a listener refuses, and asks nobody when it is destroyed', async () => {
      const refuse = vi.fn(({ prevent }: { prevent(): void }) => prevent());
      const window = await openPage();
      const stop = window.on('close', refuse);

      window.close();
      expect(window.isDestroyed()).toBe(false);
      stop();
      window.close();
      expect(window.isDestroyed()).toBe(true);
      expect(() => window.push('profile:changed')).not.toThrow();

      const unclosable = await openPage({ role: 'blocker' });
      unclosable.on('close', refuse);
      unclosable.destroy();
      expect(platform.windows.all()).toEqual([]);
      expect(refuse).toHaveBeenCalledTimes(1);
    });

    it('keeps size and zoom apart', async () => {
      const window = await openPage();
      window.setZoomFactor(1.25);
      expect(window.getZoomFactor()).toBe(1.25);
      expect(window.contentSize().width).toBe(1000);
      window.destroy();
    });
  });

  describe('pages', () => {
    it('loads a page with its query and route, and again after a crash', async () => {
      const died = vi.fn();
      const stop = platform.app.onPageProcessGone(died);
      const window = await openPage({}, { query: { blocker: 'true' }, route: '/blocks' });
      const address = window.url();
      expect(address).toMatch(/index\.html\?blocker=true#\/blocks$/);

      await host.page(window).crash();
      await vi.waitFor(() => expect(died).toHaveBeenCalled(), patience);
      expect(died.mock.calls[0][0]).toMatchObject({ window, reason: 'crashed', url: address });
      window.reload();
      await host.settle(window);
      expect(window.url()).toBe(address);

      stop();
      window.destroy();
    });

    it('carries requests and answers by value, and refusals with their message', async () => {
      const window = await openPage();
      const page = host.page(window);
      const asked = vi.fn();
      platform.channels.handle('contract:echo', (sender, ...args) => {
        asked(sender, args);
        return { args, bytes: Uint8Array.of(0, 128, 255) };
      });
      platform.channels.handle('contract:refuse', () => {
        throw new Error('not today');
      });

      const given = [{ when: 12.5, none: null }, 'ünï “quoted”', [true]];
      expect(await page.ask('contract:echo', ...given)).toEqual({
        args: given,
        bytes: Uint8Array.of(0, 128, 255),
      });
      expect(asked).toHaveBeenCalledWith(window, given);
      await expect(page.ask('contract:refuse')).rejects.toThrow('not today');
      await expect(page.ask('contract:unknown')).rejects.toThrow('contract:unknown');
      window.destroy();
    });

    it('carries messages without an answer both ways', async () => {
      const window = await openPage();
      const page = host.page(window);
      const heard = vi.fn();
      platform.channels.listen('theme:effectiveChanged', heard);

      await page.tellTheme(true);
      await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(window, true), patience);
      await page.pushes();
      window.push('navigate-to', '/settings');
      await vi.waitFor(async () => expect(await page.pushes()).toEqual(['/settings']), patience);
      window.destroy();
    });

    it("answers addresses of the program's own scheme", async () => {
      const window = await openPage();
      const page = host.page(window);
      expect(await page.showsPicture(`${SCHEME}://icon/My%20App`)).toBe(true);
      expect(await page.showsPicture(`${SCHEME}://icon/Other`)).toBe(false);
      window.destroy();
    });

    it('leaves it to the program where a page goes and what it opens', async () => {
      const window = await openPage();
      const page = host.page(window);
      const address = window.url();
      const wishes: string[] = [];
      window.on('navigate', ({ url, prevent }) => {
        wishes.push(`go to ${url}`);
        prevent();
      });
      window.on('newWindow', ({ url }) => wishes.push(`open ${url}`));

      await page.goTo('https://example.com/a');
      await page.openWindow('https://example.com/b');
      await vi.waitFor(
        () => expect(wishes.sort()).toEqual(['go to https://example.com/a', 'open https://example.com/b']),
        patience,
      );
      expect(window.url()).toBe(address);
      window.destroy();
    });
  });

  describe('the computer', () => {
    it('shows menu, notices and dialogs, and hands on what the person does with them', async () => {
      const done: string[] = [];
      const tray = platform.tray.create({ icon: '', template: true, toolTip: 'Contract' });
      tray.setMenu([
        { type: 'separator' },
        { type: 'submenu', label: 'Pause', items: [{ label: 'An hour', click: () => done.push('pause') }] },
      ]);
      host.person.clickTray('An hour');
      platform.notices.show({ title: 'Look', body: 'Here', onClick: () => done.push('notice') });
      host.person.clickNotice('Look');
      const chosen = platform.dialogs.ask({ message: 'Move?', buttons: ['Yes', 'No'] });
      host.person.answer(1);
      expect(await chosen).toBe(1);
      const path = platform.dialogs.chooseSavePath({ defaultPath: '/tmp/a.md' });
      host.person.answer(0, '/tmp/b.md');
      expect(await path).toBe('/tmp/b.md');
      expect(done).toEqual(['pause', 'notice']);
    });

    it('tells when the screen is locked and how long the person has been away', () => {
      const events: string[] = [];
      const onLock = () => events.push('locked');
      platform.power.on('lock-screen', onLock);
      host.person.lock(true);
      host.person.lock(false);
      platform.power.removeListener('lock-screen', onLock);
      host.person.lock(true);
      host.person.lock(false);
      expect(events).toEqual(['locked']);

      host.person.leave(90);
      expect(platform.power.getSystemIdleTime()).toBeGreaterThanOrEqual(90);
    });

    it('hears of further launches, opened addresses and wishes to quit', async () => {
      const { app } = platform;
      const launched = vi.fn();
      const opened = vi.fn();
      const asked = vi.fn();
      expect(app.requestSingleInstance()).toBe(true);
      app.onSecondLaunch(launched);
      app.onOpenUrl(opened);
      app.onQuitRequest((request) => {
        request.prevent();
        asked();
      });

      host.person.launchAgain(['Workmosaic', '--agent']);
      await vi.waitFor(() => expect(launched).toHaveBeenCalledWith(['Workmosaic', '--agent']), patience);
      host.person.openAddress('workmosaic://auth/callback?code=1');
      expect(opened).toHaveBeenCalledWith('workmosaic://auth/callback?code=1');
      app.quit();
      expect(asked).toHaveBeenCalledTimes(1);
    });

    it('runs a script in a process of its own, exchanges bytes with it, and ends it', async () => {
      const folder = mkdtempSync(join(tmpdir(), 'utility-'));
      onTestFinished(() => rmSync(folder, { recursive: true }));
      const script = join(folder, 'echo.mjs');
      writeFileSync(
        script,
        "process.parentPort.on('message', ({ data }) => process.parentPort.postMessage([process.argv.at(-1), ...data]));",
      );
      const child = platform.utility.fork(script, { args: ['first'] });
      child.post(Uint8Array.of(1, 2));
      expect(await new Promise((answer) => child.onMessage(answer))).toEqual(['first', 1, 2]);
      child.kill();
      await new Promise((exited) => child.onExit(exited));
    });

    it('encrypts texts so that only it can read them', async () => {
      const { secrets } = platform;
      const encrypted = await secrets.encrypt('a token – ünï');
      expect(Buffer.from(encrypted).includes('token')).toBe(false);
      expect(await secrets.decrypt(encrypted)).toBe('a token – ünï');
    });
  });
}
