import { ONE_MINUTE_MS, shiftDateKey, zoneOffsetMinutes } from '@workmosaic/shared';
import { z } from 'zod';
import type { Backend } from '../backend.ts';
import { Recap, recapMail } from '../finishedDays/recapMail.ts';

const Staging = z.object({
  p_local_date: Recap.shape.local_date,
  p_tz: Recap.shape.tz,
  p_send_time: Recap.shape.send_time,
  p_blocks: Recap.shape.blocks,
  p_recap: Recap.shape.recap,
});

interface Staged {
  id: number;
  email: string;
  send_at: number;
  recap: string;
}

/** Keeps one recap for each person and day until its send time. After that only a note remains that it was sent. */
export function dailyEmailEndpoints({
  db,
  now,
  mail,
  beforeMailsAreRead,
  procedure,
  edgeFunction,
}: Backend): void {
  db.exec(`CREATE TABLE IF NOT EXISTS daily_emails (
    id INTEGER PRIMARY KEY, user_id TEXT NOT NULL, local_date TEXT NOT NULL, email TEXT NOT NULL,
    send_at INTEGER NOT NULL, recap TEXT, UNIQUE (user_id, local_date)
  )`);

  const sendDue = db.transaction(() => {
    const due = 'SELECT * FROM daily_emails WHERE recap IS NOT NULL AND send_at <= ? ORDER BY send_at';
    for (const { id, email, send_at, recap } of db.prepare<[number], Staged>(due).all(now())) {
      mail({ to: email, sentAt: send_at, ...recapMail(JSON.parse(recap)) });
      db.prepare('UPDATE daily_emails SET recap = NULL WHERE id = ?').run(id);
    }
  });
  beforeMailsAreRead(sendDue);

  procedure(
    'stage_daily_email',
    Staging,
    (caller, { p_local_date, p_tz, p_send_time, p_blocks, p_recap }) => {
      const recap = {
        local_date: p_local_date,
        tz: p_tz,
        send_time: p_send_time,
        blocks: p_blocks,
        recap: p_recap,
      };
      sendDue();
      db.prepare(`INSERT INTO daily_emails (user_id, local_date, email, send_at, recap) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (user_id, local_date) DO UPDATE SET send_at = excluded.send_at, recap = excluded.recap
      WHERE recap IS NOT NULL`).run(
        caller.id,
        p_local_date,
        caller.email,
        Math.max(sendTimeOf(recap), now()),
        JSON.stringify(recap),
      );
      sendDue();
    },
  );

  procedure('unstage_daily_email', Staging.pick({ p_local_date: true }), (caller, { p_local_date }) => {
    sendDue();
    db.prepare('DELETE FROM daily_emails WHERE user_id = ? AND local_date = ? AND recap IS NOT NULL').run(
      caller.id,
      p_local_date,
    );
  });

  edgeFunction('send-daily-email', Recap, (caller, recap) => {
    mail({ to: caller.email, ...recapMail(recap) });
    return { sent: true };
  });
}

/** The send time on the next day, in the recap's time zone, also when the clocks are changed in between. */
function sendTimeOf({ local_date, tz, send_time }: Recap): number {
  const shown = Date.parse(`${shiftDateKey(local_date, 1)}T${send_time}Z`);
  const byOffsetAt = (instantMs: number) => shown - zoneOffsetMinutes(instantMs, tz) * ONE_MINUTE_MS;
  return byOffsetAt(byOffsetAt(shown));
}
