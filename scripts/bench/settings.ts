import { SETTINGS_ANSWERS } from '../../src/ui/standIn/settingsScreens.ts';
import { below, median } from '../tools/benchFigures.ts';
import { type DrawnPages, openDrawnPages } from '../tools/drawnPages.ts';

const RUNS = 7;
const home = {
  name: 'home',
  route: '#/',
  localStorage: { stand_in_answers: JSON.stringify(SETTINGS_ANSWERS) },
};

/** From the request to the paint that shows the tab; then the dialog is closed again. */
const openTab = (tab: string) => `new Promise((painted) => {
  const startedMs = performance.now();
  new MutationObserver((_, observer) => {
    if (!document.querySelector('[role=dialog] section h2')) return;
    observer.disconnect();
    requestAnimationFrame(() => setTimeout(() => painted(performance.now() - startedMs)));
  }).observe(document, { childList: true, subtree: true });
  dispatchEvent(new CustomEvent('workmosaic:open-settings', { detail: { tab: '${tab}' } }));
}).finally(() => document.querySelector('[aria-label="Close settings"]').click())`;

/** The first opening after a load of the page fetches the dialog's code. */
async function openingsMs(pages: DrawnPages): Promise<{ first: number[]; later: number[] }> {
  const page = await pages.draw(home, {
    state: 'ordinary',
    realTime: true,
    viewport: { width: 1440, height: 900 },
  });
  const times = { first: [] as number[], later: [] as number[] };
  for (let run = 0; run < RUNS; run++) {
    await page.reload({ waitUntil: 'networkidle' });
    times.first.push((await page.evaluate(openTab('general'))) as number);
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    times.later.push((await page.evaluate(openTab('system'))) as number);
  }
  await page.context().close();
  return times;
}

export async function benchSettings() {
  const pages = await openDrawnPages();
  try {
    const { first, later } = await openingsMs(pages);
    return [
      below('open the settings for the first time', median(first), 'ms', 100),
      below('open them again, on the longest tab', median(later), 'ms', 100),
    ];
  } finally {
    await pages.close();
  }
}
