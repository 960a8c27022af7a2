import { escapeHtml } from '@workmosaic/shared';
import { z } from 'zod';
import { type Backend, checked, Refusal } from '../backend.ts';
import { NAVIGATION, sendPage } from '../page.ts';

const EVENTS_KEPT = 1000;
/** Every event has these properties, so the page doesn't list them. */
const COMMON_PROPERTIES = ['distinct_id', 'platform', 'process', 'device_id', 'app_version'];

const AnalyticsEvent = z.object({
  event: z.string().min(1),
  distinct_id: z.string().min(1),
  properties: z.record(z.string(), z.unknown()).default({}),
  timestamp: z.iso.datetime(),
});
type AnalyticsEvent = z.infer<typeof AnalyticsEvent>;

const Conversion = z.object({
  conversion_type: z.literal('account_created'),
  order_id: z.string().min(1),
  event_time_iso: z.string(),
  device_id: z.string(),
  email: z.string(),
});

const CampaignVisit = z.object({
  device_id: z.string().min(1),
  utm_source: z.string().min(1),
  utm_medium: z.string().nullable().default(null),
  utm_campaign: z.string().nullable().default(null),
});

/** Analytics events with a page to read them, where installations came from, and a developer's erasure. */
export function telemetryEndpoints(backend: Backend): void {
  captureEndpoints(backend);
  attributionEndpoints(backend);
  backend.procedure('dev_clear_user_stats', z.object({ p_user_id: z.string() }), (caller, { p_user_id }) => {
    if (p_user_id !== caller.id) throw new Refusal(403, { code: '42501', message: 'permission denied' });
    backend.db.prepare('DELETE FROM block_events WHERE user_id = ?').run(caller.id);
    return null;
  });
}

function captureEndpoints({ db, http }: Backend): void {
  db.exec('CREATE TABLE IF NOT EXISTS analytics_events (id INTEGER PRIMARY KEY, event TEXT NOT NULL)');

  http.post('/capture/', (request, response) => {
    const event = JSON.stringify(checked(AnalyticsEvent, request.body));
    const { lastInsertRowid } = db.prepare('INSERT INTO analytics_events (event) VALUES (?)').run(event);
    db.prepare('DELETE FROM analytics_events WHERE id <= ?').run(Number(lastInsertRowid) - EVENTS_KEPT);
    response.json({ status: 1 });
  });

  http.get('/events', (request, response) => {
    const stored = db
      .prepare<[], string>('SELECT event FROM analytics_events ORDER BY id DESC')
      .pluck()
      .all();
    const events = stored.map((event): AnalyticsEvent => JSON.parse(event));
    if (request.accepts(['html', 'json']) === 'json') return void response.json(events);
    sendPage(response, {
      title: 'Events · Local backend',
      refreshSec: 5,
      content: `${NAVIGATION}<h1>Events</h1>
        <p>What the background process would tell an analytics service.</p>
        ${events.map(describeEvent).join('') || '<article><p>No event yet.</p></article>'}`,
    });
  });
}

function describeEvent({ event, distinct_id, properties, timestamp }: AnalyticsEvent): string {
  const lines = Object.entries(properties)
    .filter(([name]) => !COMMON_PROPERTIES.includes(name))
    .map(([name, value]) => `${name}: ${JSON.stringify(value)}`);
  return `<article><h2>${escapeHtml(event)}</h2>
    <small>${new Date(timestamp).toLocaleString('en-GB')} · ${escapeHtml(distinct_id)}</small>
    <p>${escapeHtml(lines.join('\n'))}</p></article>`;
}

function attributionEndpoints({ db, http, now, table, edgeFunction }: Backend): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS device_attribution (
      device_id TEXT PRIMARY KEY,
      first_utm_source TEXT, first_utm_medium TEXT, first_utm_campaign TEXT, first_seen_at TEXT,
      last_utm_source TEXT, last_utm_medium TEXT, last_utm_campaign TEXT, last_seen_at TEXT
    );
    CREATE TABLE IF NOT EXISTS ad_conversions (order_id TEXT PRIMARY KEY, event_time_iso TEXT NOT NULL)`);
  table('device_attribution', { publicRows: '1', allow: [] });

  // The maker's site remembers the campaign that a visitor came by; here the welcome page's address names it.
  http.get('/install-success', (request, _response, next) => {
    const { data: visit } = CampaignVisit.safeParse(request.query);
    if (visit) {
      db.prepare(`
        INSERT INTO device_attribution
        VALUES (:device_id, :utm_source, :utm_medium, :utm_campaign, :at, :utm_source, :utm_medium, :utm_campaign, :at)
        ON CONFLICT DO UPDATE SET
          last_utm_source = :utm_source, last_utm_medium = :utm_medium, last_utm_campaign = :utm_campaign, last_seen_at = :at
      `).run({ ...visit, at: new Date(now()).toISOString() });
    }
    next();
  });

  edgeFunction(
    'upload-google-ads-conversion',
    Conversion,
    (_caller, { order_id, device_id, event_time_iso }) => {
      const fromAd = db
        .prepare(
          "SELECT 1 FROM device_attribution WHERE device_id = ? AND 'cpc' IN (first_utm_medium, last_utm_medium)",
        )
        .get(device_id);
      if (!fromAd) return { skipped: true, reason: 'no_ad_click' };
      const { changes } = db
        .prepare('INSERT OR IGNORE INTO ad_conversions VALUES (?, ?)')
        .run(order_id, event_time_iso);
      return { success: true, data: { order_id, duplicate: changes === 0 } };
    },
  );
}
