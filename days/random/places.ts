/** Where the person works: an application's window, a conversation in a chat, or a page. */
export interface Place {
  /** What the backend calls the work there. The same work may be done in several places. */
  task: string;
  /** In every title of the place, and in no other text. */
  topic: string;
  app: string;
  url?: string;
  isChat?: boolean;
  /** A coding agent is asked there. */
  hasAgent?: boolean;
  /** A film, which may be watched without touching anything. */
  plays?: boolean;
  /**
   * What a window's title or a page's address ends in, and changes while the person is at one thing there. In a title,
   * "…" stands for the topic.
   */
  views?: readonly string[];
  /** Looked at between other work on office days: a mail, a chat or a folder. */
  isOffice?: true;
}

const browser = 'Google Chrome';
const excel = {
  app: 'Microsoft Excel',
  views: [' - Excel', ' - Saved - Excel', '  -  Compatibility Mode - Excel', ':2 - Excel'],
};
const mail = { app: browser, views: ['', '?compose=new', '?projector=1'] };
const outlook = {
  app: 'Microsoft Outlook',
  views: [' - Message (HTML)', ' - Message (HTML)  (Not Responding)'],
  isOffice: true,
} as const;
const teams = {
  app: 'Microsoft Teams',
  views: ['Chat | … | Microsoft Teams', '(3) Chat | … | Microsoft Teams'],
  isOffice: true,
} as const;
const explorer = {
  app: 'File Explorer',
  views: [' - File Explorer', ' and 2 more tabs - File Explorer'],
  isOffice: true,
} as const;

export const PLACES: readonly Place[] = [
  { app: 'Xcode', topic: 'Login.swift', task: 'Sign-in screen' },
  { app: 'Code', topic: 'parser.ts', task: 'Import of old files', hasAgent: true },
  { app: 'Numbers', topic: 'Budget 2026', task: 'Yearly budget' },
  { ...excel, topic: 'Offer Contoso.xlsx', task: 'Contoso' },
  { ...excel, topic: 'Offer Fabrikam.xlsx', task: 'Fabrikam' },
  { ...outlook, topic: 'Order 4711 of July', task: 'Contoso' },
  { ...outlook, topic: 'Complaint about the doors', task: 'Fabrikam' },
  { ...outlook, topic: 'Visit at the quay', task: 'Northwind' },
  { ...teams, topic: 'Ben Okafor', task: 'Contoso' },
  { ...teams, topic: 'Mara Lindt', task: 'Fabrikam' },
  { ...explorer, topic: 'Plans of the west wing', task: 'Contoso' },
  { ...explorer, topic: '2026-04 Northwind', task: 'Northwind' },
  { app: 'Preview', topic: 'Lease.pdf', task: 'New office' },
  { app: 'Mail', topic: 'Inbox (3 messages)', task: 'Mail' },
  { app: 'Slack', topic: 'launch', task: 'Launch', isChat: true },
  { app: 'Slack', topic: 'hiring', task: 'Hiring', isChat: true },
  { app: 'Terminal', topic: 'harbour', task: 'Harbour service', hasAgent: true },
  { app: 'Terminal', topic: 'lantern', task: 'Lantern service', hasAgent: true },
  { app: 'VLC', topic: 'Recording of the talk', task: 'Talk', plays: true },
  { app: browser, topic: 'Quarterly plan', task: 'Launch', url: 'https://docs.example.com/plan' },
  { app: browser, topic: 'Offer for Northwind', task: 'Northwind', url: 'https://docs.example.com/offer' },
  {
    ...mail,
    topic: 'Question about an invoice',
    task: 'Invoices',
    url: 'https://mail.example.com/u/0/#inbox/FMfcgzQXKhWlxwdr',
  },
  {
    ...mail,
    topic: 'Plans for the move',
    task: 'Move',
    url: 'https://mail.example.com/u/0/#inbox/FMfcgzQXKhWlTzBn',
  },
  {
    app: browser,
    topic: 'Drawing of the front page',
    task: 'Front page',
    url: 'https://draw.example.com/design/a1B2c3D4e5F6/Site',
    views: ['?node-id=0-1', '?node-id=12-345&t=AbC', '?m=dev'],
  },
  {
    app: browser,
    topic: 'Tickets of the team',
    task: 'Sign-in screen',
    url: 'https://tickets.example.org/board?id=7',
  },
  { app: browser, topic: 'Account overview', task: 'Banking', url: 'https://bank.example.net/overview' },
  {
    app: browser,
    topic: 'Lecture on tides',
    task: 'Tides',
    url: 'https://films.example.org/tides',
    plays: true,
  },
  { app: browser, topic: 'Evening news', task: 'News', url: 'https://www.news.example/today' },
];
