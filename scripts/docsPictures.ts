import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { runInThisContext } from 'node:vm';
import { chromium } from 'playwright-core';
import { playUntilNow } from '../days/player/playUntilNow.ts';
import { profileFolder } from '../src/platform/workbench/browserProfile.ts';
import { findChromium } from '../src/platform/workbench/findChromium.mjs';
import type { Screen } from '../src/ui/standIn/screens.ts';
import { clockShiftedBy, playOn } from './tools/drawnPages.ts';
import { removeFolder } from './tools/removeFolder.ts';
import { startProgram } from './tools/runningProgram.ts';

/** Draws the pictures in `docs/` anew: the whole program with the demo's week behind it, on its Friday. */
const PICTURES: readonly Screen[] = [
  { name: 'timeline', route: '#/calendar' },
  { name: 'block', route: '#/calendar', press: ['.time-block:has-text("Round invoice totals once")'] },
  { name: 'done', route: '#/calendar', press: ['[role=tab]:text-is("Tasks")'] },
  { name: 'team', route: '#/team' },
  // Last, since the task that goes on gets its name a moment after the start.
  { name: 'home', route: '#/' },
];
/** When the demo's week was recorded to end, on a Friday: the Timeline shows a calendar week, which begins empty. */
const SHOWN_TIME = new Date('2026-03-13T12:37:14+01:00');
const SETTLED_MS = 1500;
const docs = resolve(import.meta.dirname, '..', 'docs');
const RealDate = Date;

/** Sets the clock of this process, and of those that it starts, to the shown time. Answers a script that does it in a page. */
function beginShownTime(): string {
  globalThis.Date = RealDate;
  const clock = clockShiftedBy(SHOWN_TIME.getTime() - Date.now());
  runInThisContext(clock);
  process.env.NODE_OPTIONS = `--import data:text/javascript,${encodeURIComponent(clock)}`;
  return clock;
}

/** The program speaks with its browser alone. This one listens to others, too. */
function makeOpenBrowser(folder: string): string {
  const path = join(folder, 'open-browser');
  const script = `#!/bin/sh\nexec "${findChromium()}" "$@" --remote-debugging-port=0\n`;
  writeFileSync(path, script, { mode: 0o700 });
  return path;
}

async function drawPictures(dataFolder: string, clock: string): Promise<void> {
  const [port] = readFileSync(join(profileFolder(dataFolder), 'DevToolsActivePort'), 'utf8').split('\n');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const [page] = browser.contexts()[0].pages();
  await page.setViewportSize({ width: 1440, height: 900 });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  // The tour of a first start, which comes once.
  await page.locator('.driver-popover-close-btn').click();
  await page.addInitScript(clock);
  await page.reload();
  for (const picture of PICTURES) {
    await page.evaluate(`location.hash = '${picture.route}'`);
    await page.waitForTimeout(SETTLED_MS);
    await playOn(page, picture);
    await page.waitForTimeout(SETTLED_MS);
    await page.screenshot({ path: join(docs, `${picture.name}.png`) });
    await page.keyboard.press('Escape');
  }
  await browser.close();
}

console.log('Playing a working week through the program…');
console.log = console.warn = console.error = () => undefined;
process.env.TZ = 'Europe/Berlin';
beginShownTime();
const folder = mkdtempSync(join(tmpdir(), 'docs-pictures-'));
const backend = await playUntilNow(folder);
// The program goes on where the recording ended, however long it took to play.
const clock = beginShownTime();
process.env.CHROME_PATH = makeOpenBrowser(folder);
const program = await startProgram({ dataFolder: folder });
try {
  await program.waitFor(({ windows }) => windows.some(({ paintedAtMs }) => paintedAtMs));
  await drawPictures(folder, clock);
} finally {
  await program.stop();
  await backend.stop();
  await removeFolder(folder);
}
process.exit();
