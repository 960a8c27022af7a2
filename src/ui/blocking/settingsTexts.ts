import type { AiClassificationLevel } from '@workmosaic/shared';

export const BLOCKS_TABS = [
  { id: 'blocked', label: 'Blocked' },
  { id: 'allowed', label: 'Allowed' },
  { id: 'settings', label: 'Block Settings' },
  { id: 'statistics', label: 'Statistics' },
] as const;

export type BlocksTab = (typeof BLOCKS_TABS)[number]['id'];

/** How long a blocked distraction stays marked after "Always allow" or "Always block". */
export const BLOCK_ACTION_MARK_MS = 1500;

/** Lockdown's warning before an application is allowed. */
export const ALLOW_APP_CHALLENGE = {
  title: 'Add to Allowlist',
  description: 'This will allow this app during focus time. Type the phrase to confirm.',
};

/** The first word is set in bold. */
export const STRICTNESS_DESCRIPTIONS = {
  friendly: { word: 'Friendly.', text: ' Sends a notification. The site stays open.' },
  strict: { word: 'Strict.', text: ' Covers the page with a fullscreen block.' },
  lockdown: { word: 'Lockdown.', text: ' Like Strict, but you must type a phrase to override.' },
} as const;

export type Strictness = keyof typeof STRICTNESS_DESCRIPTIONS;

/** How much the classifier of applications sees; each level adds to the one before. */
export const CLASSIFICATION_LEVELS = [
  { id: 'off', label: 'Off', level: 0, description: 'No AI. Only your manual lists apply.' },
  { id: 'app_name', label: 'Names', level: 1, description: 'Reads app names.' },
  {
    id: 'app_name_title',
    label: '+ Titles',
    level: 2,
    description: 'Reads app names and window titles.',
  },
] as const satisfies readonly { id: AiClassificationLevel; [field: string]: unknown }[];
