import { readFileSync, statSync } from 'node:fs';
import { extname, join, resolve } from 'node:path';
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { findChromium } from '../../src/platform/workbench/findChromium.mjs';
import type { Screen } from '../../src/ui/standIn/screens.ts';
import { buildPageScript, buildPages } from '../build.ts';

const root = resolve(import.meta.dirname, '..', '..');
const ORIGIN = 'http://workmosaic.localhost';
/** A Wednesday afternoon with work behind it. */
const SHOWN_TIME = new Date('2026-03-11T15:24:00+01:00');
const types: Record<string, string> = { '.js': 'text/javascript', '.css': 'text/css', '.html': 'text/html' };

/** Builds the pages and opens a browser in which the stand-in answers them in place of the program. */
export async function openDrawnPages() {
  const folder = join(root, 'dist-pictures');
  await Promise.all([
    buildPages(),
    buildPageScript('src/ui/standIn/install.ts', 'standIn.js', 'iife', folder),
  ]);
  const executablePath = findChromium();
  if (!executablePath) throw new Error('No Chromium was found. Install one, or name it in CHROME_PATH.');
  const browser = await chromium.launch({ executablePath });
  return {
    draw: (screen: Screen, state: string, theme: 'dark' | 'light', options?: BrowserContextOptions) =>
      drawScreen(browser, readFileSync(join(folder, 'standIn.js'), 'utf8'), screen, state, theme, options),
    close: () => browser.close(),
  };
}

export type DrawnPages = Awaited<ReturnType<typeof openDrawnPages>>;

async function drawScreen(
  browser: Browser,
  standIn: string,
  screen: Screen,
  state: string,
  theme: 'dark' | 'light',
  options: BrowserContextOptions = {},
): Promise<Page> {
  const context = await browser.newContext({ timezoneId: 'Europe/Berlin', locale: 'en-US', ...options });
  const page = await context.newPage();
  await page.route(`${ORIGIN}/**`, (route) => {
    const path = new URL(route.request().url()).pathname;
    const file = join(root, 'dist', path === '/' ? 'index.html' : path);
    if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return route.fulfill({ status: 404 });
    return route.fulfill({ body: readFileSync(file), contentType: types[extname(file)] ?? 'image/svg+xml' });
  });
  await page.clock.setFixedTime(SHOWN_TIME);
  const stored = JSON.stringify(screen.localStorage ?? {});
  await page.addInitScript(`Object.assign(localStorage, ${stored});\n${standIn}`);
  const query = new URLSearchParams({ state, theme, ...(screen.blocker && { blocker: 'true' }) });
  await page.goto(`${ORIGIN}/?${query}${screen.route ?? ''}`);
  for (const name of screen.press ?? []) await press(page, name);
  return page;
}

/** Presses what a selector finds, or the button of that name. */
async function press(page: Page, name: string): Promise<void> {
  const isSelector = /^[.[]/.test(name);
  const target = isSelector ? page.locator(name) : page.getByRole('button', { name });
  await target.last().click({ timeout: 5000 });
}
