import { escapeHtml, LOCAL_BACKEND_MAILS } from '@workmosaic/shared';
import type Database from 'better-sqlite3';
import type { Express } from 'express';
import type { Backend } from './backend.ts';
import { NAVIGATION, sendPage } from './page.ts';

interface Mail {
  recipient: string;
  subject: string;
  text: string;
  html: string | null;
  sent_at: number;
}

/** Keeps every mail that the hosted service would send and shows them on `/mails`, the newest first. */
export function createMailbox(
  http: Express,
  db: Database.Database,
  now: () => number,
): Pick<Backend, 'mail' | 'beforeMailsAreRead'> {
  db.exec(`CREATE TABLE IF NOT EXISTS mails (
    id INTEGER PRIMARY KEY, recipient TEXT NOT NULL, subject TEXT NOT NULL, text TEXT NOT NULL, sent_at INTEGER NOT NULL
  )`);
  if (!db.prepare("SELECT 1 FROM pragma_table_info('mails') WHERE name = 'html'").get()) {
    db.exec('ALTER TABLE mails ADD COLUMN html TEXT');
  }
  const senders: (() => void)[] = [];
  const newest = db.prepare<[], Mail>('SELECT * FROM mails ORDER BY id DESC LIMIT 100');

  http.get('/', (_request, response) => response.redirect(LOCAL_BACKEND_MAILS));
  http.get('/mails', (request, response) => {
    for (const sendDue of senders) sendDue();
    const mails = newest.all();
    if (request.accepts(['html', 'json']) === 'json') return void response.json(mails);
    const list = mails.map(
      (mail) => `<article><h2>${escapeHtml(mail.subject)}</h2>
        <small>To ${escapeHtml(mail.recipient)} · ${new Date(mail.sent_at).toLocaleString('en-GB')}</small>
        ${mail.html ?? `<p>${withLinks(mail.text)}</p>`}</article>`,
    );
    sendPage(response, {
      title: 'Mails · Local backend',
      refreshSec: 5,
      content: `${NAVIGATION}<h1>Mails</h1>
        <p>The local backend sends nothing. What it would send shows up here.</p>
        ${list.join('') || '<article><p>No mail yet. Ask for a sign-in code and it appears here.</p></article>'}`,
    });
  });

  const add = db.prepare(
    'INSERT INTO mails (recipient, subject, text, html, sent_at) VALUES (?, ?, ?, ?, ?)',
  );
  return {
    mail: ({ to, subject, text, html = null, sentAt = now() }) =>
      void add.run(to, subject, text, html, sentAt),
    beforeMailsAreRead: (sendDue) => void senders.push(sendDue),
  };
}

const withLinks = (text: string): string =>
  escapeHtml(text).replace(/https?:\/\/\S+/g, (url) => `<a href="${url}">${url}</a>`);
