import { useEffect, useRef, useState } from 'react';
import { announce } from './announce.ts';

/** Puts a text on the clipboard, and says so for a while. `copy` fails when the clipboard refuses. */
export function useCopied(shownMs: number) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const copy = async (text: string) => {
    await navigator.clipboard.writeText(text);
    setCopied(true);
    announce('Copied');
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(false), shownMs);
  };
  return { copied, copy };
}
