import { Bell, ExternalLink } from 'lucide-react';
import { createContext, type ReactNode, useCallback, useContext, useRef, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { PermissionPrompt } from './PermissionPrompt.tsx';

export const PERMISSION_PROMPTS = {
  notifications: {
    title: 'Enable Notifications',
    body: 'Friendly mode delivers distraction alerts as system notifications.',
    icon: <Bell />,
    settingsPane: 'notifications',
  },
};

export type PermissionType = keyof typeof PERMISSION_PROMPTS;
type RequirePermission = (type: PermissionType) => Promise<boolean>;

export const PermissionGateContext = createContext<RequirePermission | null>(null);

export function useRequirePermission(): RequirePermission {
  const requirePermission = useContext(PermissionGateContext);
  if (!requirePermission) {
    throw new Error('useRequirePermission must be used within PermissionGateProvider');
  }
  return requirePermission;
}

export function logPermissionGate(message: string, payload: Record<string, unknown>): void {
  console.log(`[PermissionGate] ${message}`, payload);
  desktopApi()
    ?.logForward(`[PermissionGate] ${message}`, payload)
    .catch(() => undefined);
}

export async function checkPermissionGranted(type: string): Promise<boolean> {
  if (type !== 'notifications') return false;
  try {
    const granted = Boolean(await desktopApi()?.permissions.checkNotifications());
    logPermissionGate('checkPermission', { type, granted });
    return granted;
  } catch (error) {
    console.error('[PermissionGate] check failed:', error);
    logPermissionGate('check failed', { type });
    return false;
  }
}

/** Lets any screen ask for a permission and wait for the person's answer. One question shows at a time. */
export function PermissionGateProvider({ children }: { children: ReactNode }) {
  const [asked, setAsked] = useState<PermissionType | null>(null);
  const answer = useRef<((granted: boolean) => void) | null>(null);

  const settle = useCallback((granted: boolean) => {
    const waiting = answer.current;
    answer.current = null;
    setAsked(null);
    waiting?.(granted);
  }, []);

  const requirePermission = useCallback<RequirePermission>(
    async (type) => {
      logPermissionGate('requirePermission called', { type });
      const alreadyGranted = await checkPermissionGranted(type);
      logPermissionGate('requirePermission decision', { type, alreadyGranted });
      if (alreadyGranted) return true;
      logPermissionGate('requirePermission mounting modal', { type });
      // A newer question takes the place of one still open, which is answered no.
      settle(false);
      return new Promise((resolve) => {
        answer.current = resolve;
        setAsked(type);
      });
    },
    [settle],
  );

  return (
    <PermissionGateContext value={requirePermission}>
      {children}
      {asked && (
        <PermissionModal type={asked} onGranted={() => settle(true)} onDismiss={() => settle(false)} />
      )}
    </PermissionGateContext>
  );
}

interface PermissionModalProps {
  type: PermissionType;
  onGranted: () => void;
  onDismiss: () => void;
}

export function PermissionModal({ type, onGranted, onDismiss }: PermissionModalProps) {
  const [settingsOpened, setSettingsOpened] = useState(false);
  const { title, body, icon, settingsPane } = PERMISSION_PROMPTS[type];

  const openSettings = async () => {
    try {
      await desktopApi()?.openSystemPreferences(settingsPane);
    } catch (error) {
      console.error('[PermissionModal] Failed to open system settings:', error);
    }
    setSettingsOpened(true);
  };
  const confirm = async () => {
    try {
      await desktopApi()?.permissions.confirmNotifications();
    } catch (error) {
      console.error('[PermissionModal] Failed to confirm notifications:', error);
    }
    onGranted();
  };

  return (
    <PermissionPrompt
      title={title}
      body={body}
      icon={icon}
      onDismiss={onDismiss}
      primary={
        settingsOpened
          ? { label: "I've enabled notifications", onClick: confirm }
          : { label: 'Open System Settings', icon: <ExternalLink />, onClick: openSettings }
      }
    />
  );
}
