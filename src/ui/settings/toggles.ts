import type { Settings } from '@workmosaic/shared';

export interface SettingsToggle {
  /** The setting that the switch flips. */
  key: keyof Settings;
  label: string;
  desc: string;
  /** Only where the program can read the text of other applications: on macOS and Windows. */
  nativeTextRead?: boolean;
}

export const SYSTEM_PERMISSION_TOGGLES: readonly SettingsToggle[] = [
  {
    key: 'notifications_permission_confirmed',
    label: 'Notifications',
    desc: 'Show desktop notifications. Needed for task reminders & friendly mode.',
  },
];

/** Sources that may be read to name tasks. */
export const INFERENCE_SOURCE_TOGGLES: readonly SettingsToggle[] = [
  {
    key: 'read_coding_agent_history',
    label: 'Include coding assistant history',
    desc: 'Use your local coding-agent prompts to label coding time.',
  },
  {
    key: 'read_app_text_content',
    label: 'Include app content',
    desc: 'Use on-screen text from various messaging and chat apps.',
    nativeTextRead: true,
  },
  {
    key: 'read_git_history',
    label: 'Include code you shipped',
    desc: 'Read your local git history to link the code you push to the time you spent before it.',
  },
];
