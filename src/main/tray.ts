import type { TrackingState } from '../bridge/channels/timeline.ts';
import type { MenuItem, Platform, Tray } from '../platform/platform.ts';
import type { PAUSE_PRESETS } from '../sensing/index.ts';
import { getTrayIconPath } from '../utils/paths.ts';

export type PausePreset = (typeof PAUSE_PRESETS)[number];

export interface TrayActions {
  open(): void;
  exportDiagnostics(): void;
  pause(preset: PausePreset): void;
  resume(): void;
  quit(): void;
}

export function createTray({ app, tray }: Platform, menu: MenuItem[]): Tray {
  const icon = tray.create({
    icon: getTrayIconPath(app.os),
    template: app.os === 'darwin',
    toolTip: 'Workmosaic',
  });
  icon.setMenu(menu);
  return icon;
}

/** The menu for a tracking state; without one, for a program that records. */
export function buildTrayMenu(
  state: TrackingState | null,
  actions: TrayActions,
  isSignedOut = false,
): MenuItem[] {
  return [
    { label: 'Open Workmosaic', click: actions.open },
    { label: 'Export diagnostics…', click: actions.exportDiagnostics },
    ...(isSignedOut
      ? [{ label: 'Signed out: nothing is recorded', enabled: false }]
      : pauseItems(state, actions)),
    { type: 'separator' },
    { label: 'Quit Workmosaic completely', click: actions.quit },
  ];
}

/** The local time of day, in English, on the system's clock of 12 or 24 hours. */
export function formatPausedUntil(epochMs: number): string {
  const { hourCycle } = new Intl.DateTimeFormat([], { hour: 'numeric' }).resolvedOptions();
  return new Date(epochMs).toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit', hourCycle });
}

function pauseItems(state: TrackingState | null, actions: TrayActions): MenuItem[] {
  if (!state?.stopped) return [pauseMenu(actions)];
  const until = state.paused_until;
  return [
    { label: until ? `Paused until ${formatPausedUntil(until)}` : 'Paused', enabled: false },
    { label: 'Resume tracking', click: actions.resume },
  ];
}

function pauseMenu(actions: TrayActions): MenuItem {
  const presets: [string, PausePreset][] = [
    ['15 minutes', '15m'],
    ['1 hour', '1h'],
    ['2 hours', '2h'],
    ['Rest of today', 'rest_of_day'],
  ];
  const items = presets.map(([label, preset]) => ({ label, click: () => actions.pause(preset) }));
  return { type: 'submenu', label: 'Pause tracking', items };
}
