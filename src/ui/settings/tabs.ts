import {
  AppWindow,
  CircleUserRound,
  Plug,
  Puzzle,
  SlidersHorizontal,
  Sparkles,
  UsersRound,
} from 'lucide-react';
import { NAV_SECTIONS } from '../navigation/index.ts';

/** The rail of the settings dialog, which draws a heading before each new `group`. */
export const SETTINGS_TABS = [
  { group: 'Settings', id: 'general', label: 'General', Icon: SlidersHorizontal },
  { group: 'Settings', id: 'system', label: 'System', Icon: AppWindow },
  { group: 'Settings', id: 'extensions', label: 'Extensions', Icon: Puzzle },
  { group: 'Settings', id: 'integrations', label: 'Integrations', Icon: Plug },
  { group: 'Settings', id: 'personalization', label: 'Personalization', Icon: Sparkles },
  { group: 'Account', id: 'account', label: 'Account', Icon: CircleUserRound },
  { group: 'Account', id: 'team', label: 'Team', Icon: UsersRound },
] as const;

export type SettingsTabId = (typeof SETTINGS_TABS)[number]['id'];

/** The tabs that another screen may ask the dialog to open. */
export const SETTINGS_TAB_IDS: readonly SettingsTabId[] = SETTINGS_TABS.map(({ id }) => id);

export const SETTINGS_PATH = 'settings';

const sectionOf = (path: string) => NAV_SECTIONS.find(({ to }) => to === path);

/** Whether the assistant may offer to take the person there. */
export const isNavTarget = (path: string): boolean => path === SETTINGS_PATH || sectionOf(path) !== undefined;

export const navTargetLabel = (path: string): string =>
  path === SETTINGS_PATH ? 'Settings' : (sectionOf(path)?.label ?? path);
