import { useEffect } from 'react';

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
