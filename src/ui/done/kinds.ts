/** The groups in which finished work is shown, in their order. */
export const DONE_KINDS = [
  { key: 'met', label: 'Meetings held' },
  { key: 'sent', label: 'Messages sent' },
  { key: 'made', label: 'Made and shipped' },
  { key: 'ai', label: 'Worked out with AI' },
  { key: 'other', label: 'Other' },
] as const;

export type DoneKind = (typeof DONE_KINDS)[number]['key'];

/** Words the count of each group for the line "This week: …". */
export const DONE_KIND_SUMMARIES: Readonly<Record<DoneKind, (count: number) => string>> = {
  met: (count) => `${count} ${count === 1 ? 'meeting held' : 'meetings held'}`,
  sent: (count) => `${count} ${count === 1 ? 'message sent' : 'messages sent'}`,
  made: (count) => `${count} made and shipped`,
  ai: (count) => `${count} worked out with AI`,
  other: (count) => `${count} other`,
};

/** Hosts without a leading "www.". */
export const DONE_SENT_HOSTS: ReadonlySet<string> = new Set([
  'mail.google.com',
  'outlook.live.com',
  'outlook.office.com',
  'outlook.office365.com',
  'outlook.cloud.microsoft',
  'app.slack.com',
  'discord.com',
  'web.whatsapp.com',
  'linkedin.com',
  'web.telegram.org',
  'teams.microsoft.com',
  'x.com',
  'twitter.com',
  'app.boldsign.com',
  'app.docusign.com',
  'apps.docusign.com',
  'calendar.google.com',
  'calendly.com',
  'cal.com',
]);

/** Applications by their name in lower case. */
export const DONE_SENT_APPS: ReadonlySet<string> = new Set([
  'slack',
  'discord',
  'whatsapp',
  'whatsapp.root',
  'messages',
  'telegram',
  'signal',
  'microsoft teams',
  'teams',
  'ms-teams',
  'mail',
  'microsoft outlook',
  'outlook',
  'olk',
]);

export const DONE_DOC_HOSTS: ReadonlySet<string> = new Set([
  'docs.google.com',
  'notion.so',
  'figma.com',
  'canva.com',
]);

export const DONE_DOC_APPS: ReadonlySet<string> = new Set(['obsidian', 'notion']);

export const DONE_AI_HOSTS: ReadonlySet<string> = new Set(['claude.ai', 'chatgpt.com', 'gemini.google.com']);

export const DONE_AI_APPS: ReadonlySet<string> = new Set(['claude', 'chatgpt']);

export const SENT_TITLE_PATTERN =
  /^(?:sent|emailed|replied|told|asked|messaged|invited|shared|confirmed|followed up|scheduled|rescheduled|booked|accepted|approved)\b/i;

export const MET_TITLE_PATTERN = /^(?:met|attended|called|interviewed)\b/i;
