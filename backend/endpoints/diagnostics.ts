import { randomBytes } from 'node:crypto';
import { gunzipSync } from 'node:zlib';
import { escapeHtml, listOf } from '@workmosaic/shared';
import { z } from 'zod';
import { type Backend, type Body, Refusal } from '../backend.ts';
import { NAVIGATION, sendPage } from '../page.ts';

const BUNDLE_CAP_BYTES = 5 * 1024 * 1024;
const LATEST_ERRORS = 5;

const BugReport = z.object({
  device_id: z.string().min(1),
  tester_text: z.string().min(1),
  bundle_gz_b64: z.string(),
  app_version: z.string().nullish(),
  user_id: z.string().nullish(),
  contact: z.string().nullish(),
});

const HelpMessage = z.object({
  subject: z.string().min(1),
  message: z.string().min(1),
  topic: z.string().nullish(),
  appVersion: z.string().nullish(),
  platform: z.string().nullish(),
});

interface StoredReport {
  id: string;
  received_at: number;
  device_id: string;
  app_version: string;
  user_id: string | null;
  tester_text: string;
  contact: string;
  bundle: string;
}

/** Bug reports, which arrive without an account, with a page to read them; and help messages, which go by mail. */
export function diagnosticsEndpoints({ db, http, now, edgeFunction, openFunction, mail }: Backend): void {
  db.exec(`CREATE TABLE IF NOT EXISTS bug_reports (
    id TEXT PRIMARY KEY, received_at INTEGER NOT NULL, device_id TEXT NOT NULL, app_version TEXT NOT NULL,
    user_id TEXT, tester_text TEXT NOT NULL, contact TEXT NOT NULL, bundle TEXT NOT NULL
  )`);

  openFunction('submit-bug-report', BugReport, (report) => {
    const id = randomBytes(4).toString('hex');
    db.prepare('INSERT INTO bug_reports VALUES (?, ?, ?, ?, ?, ?, ?, ?)').run(
      id,
      now(),
      report.device_id,
      report.app_version ?? '',
      report.user_id || null,
      report.tester_text,
      report.contact ?? '',
      unpack(report.bundle_gz_b64),
    );
    return { report_id: id };
  });

  edgeFunction(
    'send-help-message',
    HelpMessage,
    (caller, { topic, subject, message, appVersion, platform }) => {
      mail({
        to: 'the support team',
        subject: `${topic}: ${subject}`,
        text: `${message}\n\n${caller.email} · ${appVersion} on ${platform}`,
      });
      return { success: true };
    },
  );

  http.get('/reports', (request, response) => {
    const reports = db
      .prepare<[], StoredReport>('SELECT * FROM bug_reports ORDER BY received_at DESC, rowid DESC LIMIT 100')
      .all();
    if (request.accepts(['html', 'json']) === 'json') {
      return void response.json(reports.map((report) => ({ ...report, bundle: JSON.parse(report.bundle) })));
    }
    sendPage(response, {
      title: 'Bug reports · Local backend',
      content: `${NAVIGATION}<h1>Bug reports</h1>
        <p>What people send from the help dialog, with what the program tells of itself.</p>
        ${reports.map(describeReport).join('') || '<article><p>No report yet. Send one from the help dialog.</p></article>'}`,
    });
  });

  http.get('/reports/:id', (request, response) => {
    const report = db
      .prepare<[string], StoredReport>('SELECT * FROM bug_reports WHERE id = ?')
      .get(request.params.id);
    if (!report) throw new Refusal(404, 'No such report');
    response.set('X-Content-Type-Options', 'nosniff').type('json');
    response.send(JSON.stringify(JSON.parse(report.bundle), null, 2));
  });
}

function unpack(packed: string): string {
  let text: string;
  try {
    const bytes = Buffer.from(packed, 'base64');
    text = gunzipSync(bytes, { maxOutputLength: BUNDLE_CAP_BYTES }).toString();
    JSON.parse(text);
  } catch (error) {
    if ((error as { code?: string }).code === 'ERR_BUFFER_TOO_LARGE') {
      throw new Refusal(413, 'The diagnostics are too large');
    }
    throw new Refusal(400, 'The diagnostics cannot be read');
  }
  return text;
}

/** Expects no form of the bundle: anybody can send one, and the program sends a word for a part that it can't read. */
function describeReport(report: StoredReport): string {
  const { snapshot, logs }: Body = JSON.parse(report.bundle) ?? {};
  const facts = {
    Reference: report.id,
    Received: new Date(report.received_at).toLocaleString('en-GB'),
    'Reply to': report.contact || 'nobody',
    Program: `${report.app_version} on ${snapshot?.build?.platform} ${snapshot?.build?.os_version}`,
    Session: snapshot?.auth?.session_state,
    Records: Object.entries(logs ?? {})
      .map(([name, records]) => `${listOf(records).length} ${name}`)
      .join(', '),
    'Latest errors': listOf(snapshot?.recent_errors)
      .slice(-LATEST_ERRORS)
      .map((record) => (record as Body | null)?.evt)
      .join(', '),
  };
  const lines = Object.entries(facts)
    .filter(([, value]) => value)
    .map(([name, value]) => `${name}: ${escapeHtml(value)}`);
  return `<article><h2>${escapeHtml(report.tester_text.split('\n', 1)[0])}</h2>
    <p>${escapeHtml(report.tester_text.split('\n').slice(1).join('\n').trim())}</p>
    <small style="display:block;margin-top:8px">${lines.join('<br>')}<br><a href="/reports/${report.id}">Everything it holds</a></small></article>`;
}
