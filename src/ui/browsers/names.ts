import { browserNamesMatch } from '@workmosaic/shared';
import atlas from './icons/atlas.svg';
import brave from './icons/brave.svg';
import chrome from './icons/chrome.svg';
import comet from './icons/comet.svg';
import dia from './icons/dia.svg';
import edge from './icons/edge.svg';
import firefox from './icons/firefox.svg';
import operaGx from './icons/opera-gx.svg';
import safari from './icons/safari.svg';

export const BROWSER_ICONS = {
  safari,
  chrome,
  firefox,
  edge,
  brave,
  comet,
  operaGx,
  atlas,
  dia,
} as const;

/**
 * The names under which installed browsers, extensions and profiles report a browser. A longer name is found by
 * the first key that it contains, so the order decides.
 */
const BROWSERS = [
  { key: 'chrome', icon: chrome, displayName: 'Google Chrome' },
  { key: 'google chrome', icon: chrome, displayName: 'Google Chrome' },
  { key: 'firefox', icon: firefox, displayName: 'Firefox' },
  { key: 'edge', icon: edge, displayName: 'Microsoft Edge' },
  { key: 'microsoft edge', icon: edge, displayName: 'Microsoft Edge' },
  { key: 'brave', icon: brave, displayName: 'Brave' },
  { key: 'brave browser', icon: brave, displayName: 'Brave' },
  { key: 'safari', icon: safari, displayName: 'Safari' },
  { key: 'comet', icon: comet, displayName: 'Comet' },
  { key: 'opera', icon: operaGx, displayName: 'Opera GX' },
  { key: 'opera gx', icon: operaGx, displayName: 'Opera GX' },
  { key: 'atlas', icon: atlas, displayName: 'ChatGPT Atlas' },
  { key: 'chatgpt atlas', icon: atlas, displayName: 'ChatGPT Atlas' },
  { key: 'dia', icon: dia, displayName: 'Dia' },
] as const;

export const BROWSER_ICON_BY_NAME: ReadonlyMap<string, string> = new Map(
  BROWSERS.map(({ key, icon }) => [key, icon]),
);

export const BROWSER_DISPLAY_NAMES: ReadonlyMap<string, string> = new Map(
  BROWSERS.map(({ key, displayName }) => [key, displayName]),
);

const firstMatch = (table: ReadonlyMap<string, string>, name: string): string | undefined =>
  [...table].find(([key]) => browserNamesMatch(key, name))?.[1];

export const browserIcon = (name: string): string | undefined => firstMatch(BROWSER_ICON_BY_NAME, name);

export const browserDisplayName = (name: string): string =>
  firstMatch(BROWSER_DISPLAY_NAMES, name) ?? name.charAt(0).toUpperCase() + name.slice(1);

/** Whether two reports mean the same browser: "Chrome" is "Google Chrome". */
export const browserNameMatches = browserNamesMatch;

export const isSafariBrowser = (name: string): boolean => name.toLowerCase().includes('safari');

/** The first word that a name contains decides. */
const FULL_NAMES = [
  { word: 'brave', displayName: 'Brave Browser', iconSrc: brave },
  { word: 'chrome', displayName: 'Google Chrome', iconSrc: chrome },
  { word: 'firefox', displayName: 'Firefox', iconSrc: firefox },
  { word: 'edge', displayName: 'Microsoft Edge', iconSrc: edge },
  { word: 'comet', displayName: 'Comet', iconSrc: comet },
  { word: 'atlas', displayName: 'ChatGPT Atlas', iconSrc: atlas },
  { word: 'dia', displayName: 'Dia', iconSrc: dia },
  { word: 'safari', displayName: 'Safari', iconSrc: safari },
  { word: 'opera', displayName: 'Opera GX', iconSrc: operaGx },
];

/** A browser as the settings show it: by its full name, where the first steps use a short one. */
export function browserDisplayInfo(name: string): { displayName: string; iconSrc?: string } {
  const lower = name.toLowerCase();
  const known = FULL_NAMES.find(({ word }) => lower.includes(word));
  return known ?? { displayName: lower.replace(/(?<=^| )\S/g, (first) => first.toUpperCase()) };
}
