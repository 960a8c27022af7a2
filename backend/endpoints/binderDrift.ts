import { z } from 'zod';
import type { Backend } from '../backend.ts';

const DriftReport = z.object({
  agents: z.array(z.string()),
  host: z.string(),
  app_version: z.string().nullable(),
  platform: z.string(),
  details: z.array(z.looseObject({ agent: z.string(), status: z.string(), reason: z.string().optional() })),
});

/** Reports of agents' file formats that the program can't read any more. Reports that name agents are also mailed. */
export function binderDriftEndpoints({ db, http, now, edgeFunction, mail }: Backend): void {
  db.exec(`CREATE TABLE IF NOT EXISTS binder_drift_reports (
    id INTEGER PRIMARY KEY, received_at INTEGER NOT NULL, user_id TEXT NOT NULL, report TEXT NOT NULL
  )`);

  edgeFunction('report-binder-drift', DriftReport, (caller, report) => {
    db.prepare('INSERT INTO binder_drift_reports (received_at, user_id, report) VALUES (?, ?, ?)').run(
      now(),
      caller.id,
      JSON.stringify(report),
    );
    const { agents, details, host, app_version, platform } = report;
    if (agents.length > 0) {
      const lines = details
        .filter(({ agent }) => agents.includes(agent))
        .map(({ agent, status, reason }) => `${agent}: ${status} (${reason})`);
      mail({
        to: 'the engineers',
        subject: `A format has changed: ${agents.join(', ')}`,
        text: `${lines.join('\n')}\n\n${app_version} on ${platform} · ${host}\nThe shapes are under /drift-reports.`,
      });
    }
    return { success: true };
  });

  http.get('/drift-reports', (_request, response) => {
    const newest = db.prepare<[], string>(
      'SELECT report FROM binder_drift_reports ORDER BY id DESC LIMIT 100',
    );
    response.json(
      newest
        .pluck()
        .all()
        .map((report) => JSON.parse(report)),
    );
  });
}
