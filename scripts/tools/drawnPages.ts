import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { findChromium } from '../../src/platform/workbench/findChromium.mjs';
import { PAGES_HOST, servePageFiles } from '../../src/platform/workbench/pageServer.ts';
import type { Screen } from '../../src/ui/standIn/screens.ts';
import { buildPageScript, buildPages } from '../build.ts';
import { removeFolder } from './removeFolder.ts';

/** A Wednesday afternoon with work behind it. */
const SHOWN_TIME = new Date('2026-03-11T15:24:00+01:00');

/** Moves only the date: timers and `performance` keep their own time, so that a page can still be measured. */
export const clockShiftedBy = (shiftMs: number) => `{
  const { now } = Date;
  Date = class extends Date {
    static now = () => now() + ${shiftMs};
    constructor(...parts) {
      if (parts.length) super(...parts);
      else super(now() + ${shiftMs});
    }
  };
}`;

export interface Drawing extends BrowserContextOptions {
  state: string;
  theme?: 'dark' | 'light';
  /** Leaves the page's clock alone, for measurements. */
  realTime?: boolean;
  /** With `realTime`: the moment at which the page's clock begins to run, for figures that are the same on any weekday. */
  clockFrom?: Date;
  /** Runs before the page's own scripts, once the stand-in is there. */
  script?: string;
}

/** Builds the pages and opens a browser in which the stand-in answers them in place of the program. */
export async function openDrawnPages() {
  // A folder of their own: the program, and others who draw meanwhile, keep their pages.
  const folder = mkdtempSync(join(tmpdir(), 'drawn-pages-'));
  const pagesFolder = join(folder, 'pages');
  await Promise.all([
    buildPages(pagesFolder),
    buildPageScript('src/ui/standIn/install.ts', 'standIn.js', 'iife', folder),
  ]);
  const executablePath = findChromium();
  if (!executablePath) throw new Error('No Chromium was found. Install one, or name it in CHROME_PATH.');
  const { port, server } = await servePageFiles(pagesFolder, (_, response) => response.destroy(), 0);
  const browser = await chromium.launch({
    executablePath,
    args: [`--host-resolver-rules=MAP ${PAGES_HOST}:80 127.0.0.1:${port}`],
  });
  const standIn = readFileSync(join(folder, 'standIn.js'), 'utf8');
  return {
    pagesFolder,
    draw: (screen: Screen, drawing: Drawing) => drawScreen(browser, standIn, screen, drawing),
    close: async () => {
      await browser.close();
      server.close();
      await removeFolder(folder);
    },
  };
}

export type DrawnPages = Awaited<ReturnType<typeof openDrawnPages>>;

async function drawScreen(
  browser: Browser,
  standIn: string,
  screen: Screen,
  { state, theme = 'dark', realTime = false, clockFrom, script = '', ...options }: Drawing,
): Promise<Page> {
  const context = await browser.newContext({ timezoneId: 'Europe/Berlin', locale: 'en-US', ...options });
  const page = await context.newPage();
  if (!realTime) await page.clock.setFixedTime(SHOWN_TIME);
  if (clockFrom) await page.addInitScript(clockShiftedBy(clockFrom.getTime() - Date.now()));
  const stored = JSON.stringify(screen.localStorage ?? {});
  await page.addInitScript(
    `if (self === top) {\nObject.assign(localStorage, ${stored});\n${standIn}\n${script}\n}`,
  );
  const query = new URLSearchParams({
    state,
    theme,
    ...screen.query,
    ...(screen.blocker && { blocker: 'true' }),
  });
  await page.goto(`http://${PAGES_HOST}/index.html?${query}${screen.route ?? ''}`);
  await playOn(page, screen);
  return page;
}

/** Does on an open page what leads to a screen. */
export async function playOn(page: Page, screen: Screen): Promise<void> {
  for (const name of screen.press ?? []) await press(page, name);
  for (const text of screen.type ?? []) await enter(page, text);
  if (screen.script) await page.evaluate(screen.script);
}

/** Presses what a selector finds, or the button of that name. */
async function press(page: Page, name: string): Promise<void> {
  const isSelector = /^[.[]/.test(name);
  const target = isSelector ? page.locator(name) : page.getByRole('button', { name });
  await target.last().click();
}

/** A tab in the text goes on to the next field. */
async function enter(page: Page, text: string): Promise<void> {
  for (const [index, part] of text.split('\t').entries()) {
    await page.locator('input, textarea').nth(index).fill(part);
  }
  await page.keyboard.press('Enter');
}
