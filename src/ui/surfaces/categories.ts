import { KNOWN_APPLICATIONS } from '@workmosaic/shared';

/** The purposes of surfaces, with their colours on the timeline. */
export const CATEGORY_COLORS = {
  planned: 'var(--accent)',
  code: '#4051b5',
  comms: '#0288a7',
  media: '#c5221f',
  social: '#8e24aa',
  docs: '#0b8043',
  design: '#d81b60',
  ai: '#00897b',
  mixed: '#5f6368',
  other: '#546e7a',
} as const;

export type CategoryKey = keyof typeof CATEGORY_COLORS;

export const CATEGORY_LABELS: Readonly<Record<CategoryKey, string>> = {
  planned: 'Planned',
  code: 'Code',
  comms: 'Comms',
  media: 'Media',
  social: 'Social',
  docs: 'Docs',
  design: 'Design',
  ai: 'AI',
  mixed: 'Mixed',
  other: 'Other',
};

/** Colours of unknown surfaces. */
export const HASH_COLORS = [
  '#546e7a',
  '#5e35b1',
  '#00838f',
  '#827717',
  '#6d4c41',
  '#ad1457',
  '#3949ab',
  '#00695c',
] as const;

const APPS_BY_CATEGORY = {
  code: [
    'code',
    'terminal',
    'iterm',
    'iterm2',
    'xcode',
    'cursor',
    'warp',
    'antigravity',
    'vscode',
    'zed',
    'nova',
    'sublime',
    'sublime text',
    'intellij',
    'intellij idea',
    'pycharm',
    'webstorm',
    'goland',
    'android studio',
    'windowsterminal',
    'windows powershell',
    'powershell 7',
    'visual studio',
    'rider',
    'clion',
    'datagrip',
    'phpstorm',
    'rubymine',
    'rustrover',
  ],
  comms: [
    'slack',
    'discord',
    'mail',
    'messages',
    'telegram',
    'whatsapp',
    'zoom',
    'zoom.us',
    'microsoft teams',
    'facetime',
    'spark',
    'superhuman',
    'whatsapp.root',
    'ms-teams',
    'olk',
    'microsoft outlook',
    'thunderbird',
    'signal',
    'skype',
    'webex',
    'messenger',
    'wechat',
  ],
  media: ['spotify', 'music', 'tv', 'vlc', 'quicktime player', 'podcasts'],
  docs: [
    'notion',
    'notes',
    'obsidian',
    'bear',
    'pages',
    'numbers',
    'keynote',
    'microsoft word',
    'microsoft excel',
    'microsoft powerpoint',
    'microsoft onenote',
    'microsoft visio',
    'libreoffice',
    'wps office',
    'evernote',
    'notepad',
    'textedit',
    'adobe acrobat',
    'acrobat reader',
    'craft',
    'logseq',
    'typora',
    'preview',
  ],
  design: [
    'figma',
    'sketch',
    'affinity designer',
    'affinity photo',
    'photoshop',
    'illustrator',
    'indesign',
    'pixelmator',
  ],
  ai: ['chatgpt', 'claude'],
} satisfies Partial<Record<CategoryKey, string[]>>;

/** Applications by their whole name in lower case, with every name that is known for them. */
export const APP_CATEGORIES: ReadonlyMap<string, CategoryKey> = categorizeApps();

function categorizeApps(): Map<string, CategoryKey> {
  const categories = new Map<string, CategoryKey>();
  for (const [category, apps] of Object.entries(APPS_BY_CATEGORY)) {
    for (const app of apps) categories.set(app, category as CategoryKey);
  }
  for (const names of KNOWN_APPLICATIONS.map((known) => known.map((name) => name.toLowerCase()))) {
    const category = names.map((name) => categories.get(name)).find(Boolean);
    for (const name of names) if (category && !categories.has(name)) categories.set(name, category);
  }
  return categories;
}

/**
 * Sites by the words, host stems and domains that tell them. The order decides: a host belongs to the first
 * category with a key that fits it.
 */
export const SITE_CATEGORY_KEYS: readonly (readonly [CategoryKey, readonly string[]])[] = [
  [
    'code',
    [
      'github',
      'gitlab',
      'bitbucket',
      'stackoverflow',
      'localhost',
      'vercel',
      'netlify',
      'devdocs',
      'readthedocs',
      'replit',
      'codepen',
      'codesandbox',
      'jsfiddle',
      'developer.',
      'developer.mozilla',
      'npmjs',
    ],
  ],
  [
    'comms',
    [
      'slack',
      'discord',
      'gmail',
      'outlook',
      'protonmail',
      'fastmail',
      'whatsapp',
      'telegram',
      'messenger',
      'mail.google',
      'meet.google',
      'teams.microsoft',
      'proton.me',
      'zoom.us',
    ],
  ],
  [
    'media',
    [
      'youtube',
      'netflix',
      'twitch',
      'spotify',
      'hulu',
      'disneyplus',
      'hbomax',
      'primevideo',
      'soundcloud',
      'vimeo',
      'music.apple',
    ],
  ],
  [
    'social',
    [
      'reddit',
      'twitter',
      'instagram',
      'facebook',
      'linkedin',
      'tiktok',
      'mastodon',
      'bsky',
      'pinterest',
      'snapchat',
      'quora',
      'x.com',
      'threads.net',
    ],
  ],
  [
    'docs',
    [
      'notion',
      'obsidian',
      'confluence',
      'dropbox',
      'onedrive',
      'quip',
      'evernote',
      'docs.google',
      'sheets.google',
      'slides.google',
      'drive.google',
      'coda.io',
      'office.com',
    ],
  ],
  ['design', ['figma', 'dribbble', 'canva', 'behance', 'framer', 'invisionapp', 'sketch.com']],
  [
    'ai',
    [
      'chatgpt',
      'perplexity',
      'huggingface',
      'midjourney',
      'chat.openai',
      'gemini.google',
      'copilot.microsoft',
      'openai.com',
      'claude.ai',
    ],
  ],
];
