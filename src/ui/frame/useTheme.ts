import type { Settings } from '@workmosaic/shared';
import { useEffect } from 'react';
import { desktopApi } from '../desktopApi.ts';

function applyTheme(isDark: boolean): void {
  document.documentElement.classList.toggle('dark', isDark);
  desktopApi()?.theme.effectiveThemeChanged(isDark);
}

/** Marks the document with the theme in force: the person's choice, or the system's where they follow it. */
export function useTheme(theme: Settings['theme'] | undefined): void {
  useEffect(() => {
    if (theme === 'light') return applyTheme(false);
    if (theme === 'dark' || theme === undefined) return applyTheme(true);
    const api = desktopApi();
    let changed = false;
    api?.theme
      .getSystemPrefersDark()
      .catch(() => true)
      .then((prefersDark) => changed || applyTheme(Boolean(prefersDark)));
    const remove = api?.theme.onSystemChanged((prefersDark) => applyTheme(Boolean(prefersDark)));
    return () => {
      changed = true;
      remove?.();
    };
  }, [theme]);
}

/** Stills every animation while nobody looks: it costs battery and moves for no one. */
export function useMotionPause(): void {
  useEffect(() => {
    const mark = () =>
      document.documentElement.classList.toggle(
        'wm-motion-paused',
        document.visibilityState !== 'visible' || !document.hasFocus(),
      );
    mark();
    document.addEventListener('visibilitychange', mark);
    window.addEventListener('focus', mark);
    window.addEventListener('blur', mark);
    return () => {
      document.removeEventListener('visibilitychange', mark);
      window.removeEventListener('focus', mark);
      window.removeEventListener('blur', mark);
      document.documentElement.classList.remove('wm-motion-paused');
    };
  }, []);
}
