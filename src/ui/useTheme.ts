import type { Settings } from '@workmosaic/shared';
import { useLayoutEffect } from 'react';
import { desktopApi } from './desktopApi.ts';

function applyTheme(isDark: boolean): void {
  document.documentElement.classList.toggle('dark', isDark);
  // The page reads it at its next start, before any of this code is there.
  localStorage.setItem('last_theme', isDark ? 'dark' : 'light');
  desktopApi()?.theme.effectiveThemeChanged(isDark);
}

/** Marks the document with the theme in force: the person's choice, or the system's where they follow it. */
export function useTheme(theme: Settings['theme'] | undefined): void {
  // Before the paint, so that a page never shows in the other theme first.
  useLayoutEffect(() => {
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
