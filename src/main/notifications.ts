import { messageOf } from '@workmosaic/shared';
import type { NoticeHost, NoticeOptions } from '../platform/platform.ts';
import { getIconPath } from '../utils/paths.ts';

export interface OSNotificationOptions extends NoticeOptions {
  /** Takes the notice away again after this time. */
  autoCloseMs?: number;
}

export interface OSNotification {
  close(): void;
}

interface SettingsReader {
  readonly settings: Readonly<Record<string, unknown>>;
}

export type Notifications = ReturnType<typeof createNotifications>;

/** The operating system's notices, as the background process shows them. Nothing here fails into its caller. */
export function createNotifications(host: NoticeHost, os: string) {
  /** Regardless of the person's choice: only for warnings that recording is broken, and that a button failed. */
  function showCriticalOSNotification(options: OSNotificationOptions): OSNotification | null {
    const { autoCloseMs = 0, ...notice } = options;
    try {
      if (!host.isSupported()) return null;
      // The system may take its time to show the first one.
      const onShow = () => autoCloseMs > 0 && setTimeout(() => shown.close(), autoCloseMs);
      const shown = host.show({ icon: getIconPath('logo', os), silent: false, onShow, ...notice });
      return shown;
    } catch (error) {
      console.error('[notifications] Failed to show notification:', error);
      notice.onFailed?.(messageOf(error));
      return null;
    }
  }

  return {
    showCriticalOSNotification,
    showOSNotification(
      settingsManager: SettingsReader | null | undefined,
      options: OSNotificationOptions,
    ): OSNotification | null {
      return canShowOSNotification(settingsManager) ? showCriticalOSNotification(options) : null;
    },
  };
}

/** Whether the person has confirmed that the program may show notices. */
export function canShowOSNotification(settingsManager: SettingsReader | null | undefined): boolean {
  try {
    return Boolean(settingsManager?.settings.notifications_permission_confirmed);
  } catch {
    return false;
  }
}
