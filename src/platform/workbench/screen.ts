import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '../../utils/atomicFile.ts';
import { Emitter } from '../emitter.ts';
import type { Bounds, DisplayHost } from '../platform.ts';
import type { ScreenFacts } from './messages.ts';

const FIRST_GUESS: ScreenFacts = {
  width: 1440,
  height: 900,
  availableX: 0,
  availableY: 0,
  availableWidth: 1440,
  availableHeight: 900,
  scaleFactor: 1,
};

/**
 * The display. Only a page can tell its size, and the first window is made before any page is there: so it is what
 * the last start found. Unseen windows have the display that they are given.
 */
export function createScreen(dataFolder: string, given?: { width: number; height: number }) {
  const file = join(dataFolder, 'display.json');
  const events = new Emitter<{ changed: undefined }>();
  let facts = given
    ? { ...FIRST_GUESS, ...given, availableWidth: given.width, availableHeight: given.height }
    : (readFacts(file) ?? FIRST_GUESS);
  const host: DisplayHost = {
    primary: () => ({ workArea: workAreaOf(facts), bounds: boundsOf(facts), scaleFactor: facts.scaleFactor }),
    onChange: (listener) => events.on('changed', listener),
  };
  return {
    host,
    learn(found: ScreenFacts): void {
      if (JSON.stringify(found) === JSON.stringify(facts)) return;
      facts = found;
      replaceFileSync(file, JSON.stringify(found));
      events.emit('changed', undefined);
    },
  };
}

const boundsOf = ({ width, height }: ScreenFacts): Bounds => ({ x: 0, y: 0, width, height });

const workAreaOf = (facts: ScreenFacts): Bounds => ({
  x: facts.availableX,
  y: facts.availableY,
  width: facts.availableWidth,
  height: facts.availableHeight,
});

function readFacts(file: string): ScreenFacts | null {
  try {
    const facts = JSON.parse(readFileSync(file, 'utf8')) as ScreenFacts;
    const isWhole = Object.keys(FIRST_GUESS).every((key) => Number.isFinite(facts[key as keyof ScreenFacts]));
    return isWhole ? facts : null;
  } catch {
    return null;
  }
}
