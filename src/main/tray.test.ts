import { expect, it, vi } from 'vitest';
import { buildTrayMenu, formatPausedUntil } from './tray.ts';

const actions = { open: vi.fn(), exportDiagnostics: vi.fn(), pause: vi.fn(), resume: vi.fn(), quit: vi.fn() };
const labels = (menu: ReturnType<typeof buildTrayMenu>) =>
  menu.map((item) => ('label' in item ? item.label : '-'));

it('offers a pause, or the way out of one', () => {
  const running = buildTrayMenu(null, actions);
  const pause = running[2];
  if (pause?.type === 'submenu') for (const item of pause.items) if (item.type === undefined) item.click?.();
  expect(actions.pause.mock.calls).toEqual([['15m'], ['1h'], ['2h'], ['rest_of_day']]);
  expect(labels(running)).toEqual([
    'Open Workmosaic',
    'Export diagnostics…',
    'Pause tracking',
    '-',
    'Quit Workmosaic completely',
  ]);
  const until = Date.UTC(2026, 2, 10, 14, 30);
  expect(labels(buildTrayMenu({ stopped: true, paused_until: until }, actions)).slice(2, 4)).toEqual([
    `Paused until ${formatPausedUntil(until)}`,
    'Resume tracking',
  ]);
  expect(labels(buildTrayMenu({ stopped: true, paused_until: null }, actions)).slice(2, 4)).toEqual([
    'Paused',
    'Resume tracking',
  ]);
});
