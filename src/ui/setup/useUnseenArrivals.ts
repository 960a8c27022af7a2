import { useEffect, useState } from 'react';

/**
 * Which of the named things may stand above Home's timeline. Once that is drawn, a new one comes only while nobody
 * looks, or the timeline would jump down under the person's eyes.
 */
export function useUnseenArrivals(names: readonly string[], isTimelineDrawn: boolean): ReadonlySet<string> {
  const all = names.join('\n');
  const [admitted, setAdmitted] = useState(all);
  useEffect(() => {
    const admit = () => setAdmitted(all);
    if (!isTimelineDrawn || !document.hasFocus()) return admit();
    window.addEventListener('blur', admit);
    return () => window.removeEventListener('blur', admit);
  }, [all, isTimelineDrawn]);
  return new Set((isTimelineDrawn ? admitted : all).split('\n'));
}
