import type { Screen } from './screens.ts';

const BROWSERS = ['Google Chrome', 'Safari', 'Firefox', 'Microsoft Edge', 'Brave Browser'];
const catalogue = BROWSERS.map((name, id) => ({
  id,
  name,
  install_link: `https://store.example/${id}`,
  supports_profiles: name !== 'Safari',
}));

const entry = (kind: string, name: string, text: string) => ({ id: name, kind, name, text });

/** A computer on which each row of the settings has something to say. */
export const SETTINGS_ANSWERS = {
  'updater:getCurrentVersion': '0.1.0',
  'dev:isAvailable': true,
  'dev:getBlocks': { success: true, blocksLeft: 3, dailyQuota: 5 },
  'agent:getStatus': 'enabled',
  'platform:checkAccessibilityPermission': false,
  'platform:checkScreenRecordingPermission': false,
  'settings:getExcludableApps': ['Messages', 'Music', 'Notes'].map((name) => ({ name, isSuggested: true })),
  'settings:getInstalledApps': ['Chess', 'Discord', 'Steam'].map((name) => ({ name, isSuggested: true })),
  'extensions:getCached': catalogue,
  'extensions:fetch': catalogue,
  'extensions:getInstalledBrowsers': [...BROWSERS, 'Chromium'],
  'extensions:getConnected': [{ socketId: 'a', browser: 'Chrome', connectedAt: 0, permissions: null }],
  'extensions:getUnclaimedBrowsers': ['Chrome'],
  'extensions:getDiskStatus': {
    Firefox: { installed: true, enabled: false },
    'Brave Browser': { installed: true, enabled: true },
  },
  'workItems:getState': {
    success: true,
    installUrls: { github: 'https://code.example/install' },
    connections: [
      { source: 'linear', stale: true, last_synced_at: Date.parse('2026-03-04T09:00:00Z') },
      { source: 'github', workspace: { name: 'ada' }, access: { installations: 0, suspended: 0 } },
      { source: 'attio', needs_reconnect: true },
    ],
  },
  'workItems:connect': {
    success: false,
    error: 'choose_workspace',
    workspaces: ['Engines', 'Looms'].map((name) => ({
      id: name,
      name,
      url: `https://${name.toLowerCase()}.example`,
    })),
  },
  'mcp:getStatus': { success: true, claudeDesktopInstalled: true, connected: 'no' },
  'mcp:getConnectInfo': {
    success: true,
    command: '/Applications/Workmosaic.app/Contents/Resources/mcp-bridge',
    args: ['personal'],
  },
  'taskContext:get': { context: '' },
  'profile:get': {
    pending: [],
    canUndo: false,
    entries: [
      entry(
        'workstream',
        'Payment retries',
        'Payment retries is the work on failed card payments in the billing service.',
      ),
      entry('person', 'Northwind', 'Northwind is a client; their contact is Grace.'),
    ],
  },
};

const storedAnswers = (answers = {}) => ({
  stand_in_answers: JSON.stringify({ ...SETTINGS_ANSWERS, ...answers }),
});
const rail = (tab: string) => `[aria-label=Settings] button:text-is("${tab}")`;

const settings = (name: string, tab: string, ...press: string[]): Screen => ({
  name: `settings-${name}`,
  route: '#/',
  localStorage: storedAnswers(),
  press: ['[title=Settings]', rail(tab), ...press],
});

const step = (name: string, index: number, ...press: string[]): Screen => ({
  name: `first-steps-${name}`,
  query: { step: String(index) },
  states: ['new'],
  darkOnly: true,
  localStorage: storedAnswers({
    'auth:getSession': null,
    'auth:signUp': { success: true, needsConfirmation: true },
  }),
  press,
});

const ASSISTANT = 'Open the assistant';

export const SETTINGS_SCREENS: readonly Screen[] = [
  ...['General', 'System', 'Personalization'].map((tab) => ({
    ...settings(tab.toLowerCase(), tab),
    localStorage: { ...storedAnswers(), stand_in_breaks_settings: 'yes' },
    states: ['ordinary', 'broken'] as const,
  })),
  ...['Extensions', 'Integrations', 'Account', 'Developer'].map((tab) => settings(tab.toLowerCase(), tab)),
  settings('exclusions', 'System', '[role=combobox]'),
  settings('snapshots', 'System', '[aria-label="Toggle Include window snapshots"]'),
  settings(
    'other-ai',
    'System',
    '[aria-haspopup=menu]:text-is("Connect")',
    '[role=menuitem]:has-text("another app")',
  ),
  settings('safari-guide', 'Extensions', 'Enable in Safari'),
  settings('site-choice', 'Integrations', 'Connect Jira'),
  settings('profile', 'Personalization', 'Edit Northwind', '[aria-label=Appearance] [aria-checked=true]'),
  settings('reset', 'Account', 'Reset'),
  step('welcome', 0),
  step('data-usage', 1),
  step('permissions', 2),
  step('permissions-warning', 2, 'Continue'),
  step('extension', 3),
  step('work-context', 4),
  { ...step('sites', 5), type: ['youtube.com', 'news.example.com'] },
  {
    ...step('categories', 5, 'Categories', 'Tech news', 'Online shopping'),
    type: ['speedrun videos', 'chess.com'],
  },
  step('apps', 5, 'Apps', '[role=combobox]'),
  step('account', 6, '[role=radio]:text-is("Friend")'),
  step('account-form', 6, 'Continue with Email'),
  { ...step('account-code', 6, 'Continue with Email'), type: ['ada@example.com\tlovelace'] },
  step('daily-email', 7),
  { name: 'assistant', route: '#/', press: [ASSISTANT] },
  { name: 'assistant-away', route: '#/', press: [ASSISTANT], type: ['How do I set up a schedule?'] },
  {
    name: 'whats-new',
    route: '#/',
    localStorage: storedAnswers({ 'whatsNew:shouldShow': { show: true, version: '0.1.0' } }),
  },
];
