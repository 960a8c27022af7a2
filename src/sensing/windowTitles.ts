import { aiClassificationLevel, type Settings } from '@workmosaic/shared';
import type { OsName } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
import type { WindowData } from './activeWindow.ts';
import type { AxHelper } from './nativeAddons.ts';

export const TITLE_CACHE_TTL_MS = 20_000;

/** The title of an application's window, or an empty text. Synchronous, and never fails. */
export interface WindowTitleReader {
  (appName: string, pid: number | null | undefined): string;
  /** Tells a reader that answers from memory of a title that somebody else has just read. */
  remember?(appName: string, pid: number, title: string): void;
  /**
   * For a change of account and the end of a pause: a reader that answers from memory must not tell of the windows of
   * another person, or of a time that isn't recorded.
   */
  forget?(): void;
}

export interface WindowTitleNeeds {
  os: OsName;
  axHelper: Pick<AxHelper, 'getFocusedWindowTitle'>;
  activeWindowSync: () => WindowData | null;
  permissionManager: { hasAccessibilityPermission(): boolean };
  services: Slots<{ settingsManager: TitleSettings }>;
  now?: () => number;
}

interface TitleSettings {
  settings: Partial<Settings>;
}

/** None on systems that cannot tell. */
export function createWindowTitleReader(needs: WindowTitleNeeds): WindowTitleReader | undefined {
  if (needs.os === 'darwin') return createMacReader(needs);
  return needs.os === 'win32' ? createWindowsReader(needs) : undefined;
}

interface CachedTitle {
  appName: string;
  title: string;
  readAt: number;
}

/** Answers from what was last read and has the next read done behind it, so that no caller ever waits. */
function createMacReader({
  axHelper,
  permissionManager,
  services,
  now = Date.now,
}: WindowTitleNeeds): WindowTitleReader {
  const titles = new Map<number, CachedTitle>();
  const read: WindowTitleReader = (appName, pid) => {
    if (typeof pid !== 'number' || !permissionManager.hasAccessibilityPermission()) return '';
    if (!mayReadTitles(services.settingsManager)) return '';
    const known = titles.get(pid);
    // The system gives the number of a process that ended to another application.
    const cached =
      known?.appName === appName ? known : { appName, title: '', readAt: Number.NEGATIVE_INFINITY };
    titles.set(pid, cached);
    // A clock that was set back must not make a title last.
    if (Math.abs(now() - cached.readAt) > TITLE_CACHE_TTL_MS) {
      cached.readAt = now();
      void axHelper.getFocusedWindowTitle(pid).then(
        ({ ok, title }) => {
          if (ok) cached.title = title ?? '';
        },
        () => undefined,
      );
    }
    return cached.title;
  };
  read.remember = (appName, pid, title) => titles.set(pid, { appName, title, readAt: now() });
  read.forget = () => titles.clear();
  return read;
}

/** Either the person lets applications be judged by their titles, or one of the readings that go further. */
function mayReadTitles(settingsManager: TitleSettings | undefined): boolean {
  const settings = settingsManager?.settings ?? {};
  const { read_coding_agent_history, read_app_text_content, read_screen_text } = settings;
  return (
    read_coding_agent_history !== false ||
    read_app_text_content === true ||
    read_screen_text === true ||
    aiClassificationLevel(settings) === 'app_name_title'
  );
}

/** The title goes to the window's own process only: a span that closes must not get that of the next one. */
function createWindowsReader({ activeWindowSync }: WindowTitleNeeds): WindowTitleReader {
  return (_appName, pid) => {
    const window = activeWindowSync();
    if (!window) return '';
    const isOther = typeof pid === 'number' && window.processId !== null && window.processId !== pid;
    return isOther ? '' : window.title;
  };
}
