import { expect, it } from 'vitest';
import type { Artifact } from '../subjects.ts';
import { type FixedLabel, nameTasks } from './inferTask.ts';

type Task = { label: string; evidence: string; continuation_of: string | null; span_ids: string[] };

function label(
  artifacts: Partial<Artifact>[],
  currentTasks: { label: string; evidence?: string }[] = [],
  fixed?: FixedLabel[],
): Task[] {
  const body = {
    artifacts: artifacts.map((artifact, index) => ({
      span_id: String(index),
      active_seconds: 100,
      ...artifact,
    })),
    current_tasks: currentTasks,
  };
  return nameTasks(body, fixed);
}

const page = (url: string, title: string, more: Partial<Artifact> = {}) => ({
  app: 'Arc',
  url,
  title,
  ...more,
});

it.each<[string, Partial<Artifact>]>([
  ['webapp', { app: 'Code', title: '● login.ts — webapp' }],
  ['webapp', { app: 'Code', title: 'login.ts - webapp [SSH: box] - Visual Studio Code' }],
  ['webapp', page('https://github.com/acme/webapp/pulls', 'Pull requests · acme/webapp')],
  ['Fix it', page('https://github.com/acme/webapp/pull/1', 'Fix it by ada · Pull Request #1 · acme/webapp')],
  ['Sort by day', page('https://github.com/acme/webapp/issues/1', 'Sort by day · Issue #1 · acme/webapp')],
  ['Fix it', page('https://github.com/acme/webapp/commit/1a2b3c4', 'Fix it · acme/webapp@1a2b3c4')],
  [
    'Fix it',
    page('https://gitlab.com/acme/web/-/merge_requests/3', 'Fix it (!3) · Merge requests · web · GitLab'),
  ],
  [
    'Fix the login redirect',
    { app: 'Code', title: '', surface_text: 'add tests  ·  please fix the login redirect. It loops' },
  ],
  ['Terminal', { app: 'Terminal', title: 'ada — -zsh — 80×24' }],
  ['Budget 2026', { app: 'WINWORD', title: 'Budget 2026.docx - Word' }],
  ['Lease', { app: 'Preview', title: 'Lease – Page 3 of 20' }],
  ['Quarterly plan', page('https://docs.google.com/document/d/1', 'Quarterly plan - Google Docs')],
  ['Plan', page('https://docs.example.com/plan', 'Plan')],
  ['useEffect', page('https://react.dev/reference/useEffect', 'useEffect – React')],
  ['[PAY-1] Refund', page('https://acme.atlassian.net/browse/PAY-1', '[PAY-1] Refund - Jira')],
  ['Email', page('https://mail.google.com/mail/u/0', 'Inbox (3) - ada@example.com - Gmail')],
  ['Email', { app: 'olk', title: 'Inbox - ada@example.com - Outlook' }],
  ['GitHub', page('https://github.com/settings/notifications', 'Notification settings')],
  ['Q3 - Budget review', page('https://docs.example.com/q3', 'Q3 - Budget review')],
  ['news.ycombinator.com', page('https://news.ycombinator.com/', '')],
  ['Plan', page('https://example.com/', `Plan${'\u00a0'.repeat(300_000)}x`)],
  ['Slack messages', { app: 'Slack', title: '(2) general (Channel) - Acme - Slack' }],
  ['Weekly sync', { app: 'Google Meet', title: 'Weekly sync', call: true }],
  ['Zoom call', { app: 'zoom.us', title: 'Zoom Meeting', call: true }],
  ['Sales meeting', { app: 'ms-teams', title: 'Sales meeting | Microsoft Teams', call: true }],
  ['Microsoft Teams call', { app: 'ms-teams', title: 'Meeting | Microsoft Teams', call: true }],
  ['Call', { app: 'app', title: '', call: true }],
  ['Trip notes', page('tab:7', 'Trip notes')],
])('names %s', (name, artifact) => {
  expect(label([artifact]).map((task) => task.label)).toEqual([name]);
});

it('puts passing visits and known projects to the work around them', () => {
  expect(
    label([
      page('https://www.google.com/search', 'jwt refresh - Google Search', { active_seconds: 20 }),
      { app: 'Code', title: 'login.ts — webapp', active_seconds: 400 },
      { app: 'Terminal', title: 'ada@box: ~/work/webapp' },
      { app: 'Figma', title: 'Landing page – Figma' },
      { app: 'Finder', title: 'Downloads', active_seconds: 5 },
    ]),
  ).toEqual([
    {
      label: 'webapp',
      evidence: 'Code: login.ts',
      continuation_of: 'webapp',
      span_ids: ['0', '1', '2'],
    },
    {
      label: 'Landing page',
      evidence: 'Figma: Landing page',
      continuation_of: 'Landing page',
      span_ids: ['3', '4'],
    },
  ]);
});

it('keeps the names of running tasks, also when the person asks an agent for the next thing', () => {
  const begun = label([
    { app: 'Cursor', title: '', surface_text: 'fix the login redirect' },
    page('https://react.dev/learn', 'Learn – React', { active_seconds: 400 }),
  ]);
  const later = label(
    [
      { app: 'Cursor', title: '', surface_text: 'now add tests' },
      page('https://react.dev/learn', 'Learn – React', { active_seconds: 10 }),
    ],
    begun,
  );
  expect(later.map(({ label, continuation_of }) => [label, continuation_of])).toEqual([
    ['Fix the login redirect', 'Fix the login redirect'],
    ['Learn', 'Learn'],
  ]);
});

it('names later work in a project after what an agent was asked for there', () => {
  const begun = label([{ app: 'Warp', title: '', surface_text: '[portal] Zeige offene Störungen' }]);
  const later = label([{ app: 'Code', title: 'status.ts — portal' }], begun);
  expect(later.map((task) => task.label)).toEqual(['Zeige offene Störungen']);
});

it('names each call of an application alike, and lets none continue the last one', () => {
  const [call] = label([{ app: 'zoom.us', title: 'Zoom Meeting' }]);
  const next = label([{ app: 'zoom.us', title: 'Zoom Meeting', call: true }], [call]);
  expect([call, ...next]).toMatchObject([
    { label: 'Zoom call' },
    { label: 'Zoom call', continuation_of: null },
  ]);
});

it('gives a recorded day the names that it asks for', () => {
  const fixed = [
    { match: 'docs.example.com', label: 'Quarterly planning', evidence: 'Drafting the plan' },
    { match: 'Plan', label: 'Other' },
  ];
  expect(label([page('https://docs.example.com/plan', 'Plan')], [], fixed)[0]).toMatchObject({
    label: 'Quarterly planning',
    evidence: 'Drafting the plan',
  });
});

it('tells conversations with an agent apart by their words and their folder', () => {
  const tasks = label(
    [
      '[webapp] Fix the login redirect',
      '[webapp] Migrate the invoices table',
      '[webapp] now add tests',
      '[webapp] The redirect still loops for guests',
      '[billing] now add tests',
    ].map((surface_text) => ({ app: 'Terminal', title: '', surface_text })),
  );
  expect(tasks.map((task) => [task.label, task.span_ids])).toEqual([
    ['Fix the login redirect', ['0', '3']],
    ['Migrate the invoices table', ['1', '2']],
    ['Add tests', ['4']],
  ]);
});

const CHANNEL = { app: 'Slack', title: 'launch (Channel) - Acme - Slack' };

it.each<[string, string, Partial<Artifact>]>([
  ['Slack messages', 'Slack: launch (Channel)', { ...CHANNEL, surface_text: `Slack — ${CHANNEL.title}` }],
  [
    '#launch on Slack',
    'Slack: launch (Channel) — “Ready?”',
    { ...CHANNEL, surface_text: 'Jo: Hi  ·  Mara: Ready?' },
  ],
  [
    '#launch on Slack',
    'Slack: launch (Channel) — “Say "go"”',
    { ...CHANNEL, surface_text: 'Jo: Hi\n\nyou: send "Say \\"go\\""\nother: Jo: Go' },
  ],
  [
    'Draft a price list',
    'Claude: “Draft a price list”',
    {
      app: 'Claude',
      title: 'Claude',
      surface_text: 'You: Shorter  ·  Claude: Here  ·  You: draft a price list',
    },
  ],
  [
    'Checklist',
    'Obsidian: Checklist — “Back up”',
    { app: 'Obsidian', title: 'Checklist - Work - Obsidian v1.8', surface_text: 'Back up' },
  ],
])('names from what a window says: %s, %s', (name, evidence, artifact) => {
  expect(label([artifact])).toMatchObject([{ label: name, evidence }]);
});
