import { COMMON_DEFAULTS } from '@workmosaic/shared';
import { z } from 'zod';
import { type Backend, type Body, type Caller, Refusal } from '../backend.ts';

/** An account starts with the program's common defaults; its time zone comes from the first device. */
const NEW_ACCOUNT_SETTINGS = { ...COMMON_DEFAULTS, timezone: 'UTC', onboarding_completed: false };

const OwnRow = z.object({ p_user_id: z.string() });
const Merge = OwnRow.extend({ p_data: z.record(z.string(), z.unknown()) });

/** The account's settings row, which the program reads whole and merges changes into. */
export function settingsEndpoints({ db, procedure }: Backend): void {
  db.exec(`CREATE TABLE IF NOT EXISTS app_settings (
    user_id TEXT PRIMARY KEY REFERENCES auth_users (id) ON DELETE CASCADE, data TEXT NOT NULL
  )`);

  const ownRow = (caller: Caller, args: z.infer<typeof OwnRow>): Body => {
    if (args.p_user_id !== caller.id) throw new Refusal(403, { code: '42501', message: 'permission denied' });
    const row = db
      .prepare<[string], { data: string }>('SELECT data FROM app_settings WHERE user_id = ?')
      .get(caller.id);
    return row ? JSON.parse(row.data) : NEW_ACCOUNT_SETTINGS;
  };
  const save = (caller: Caller, data: Body) =>
    db
      .prepare('INSERT OR REPLACE INTO app_settings (user_id, data) VALUES (?, ?)')
      .run(caller.id, JSON.stringify(data));

  procedure('get_or_create_app_settings', OwnRow, (caller, args) => {
    const row = ownRow(caller, args);
    save(caller, row);
    return row;
  });

  procedure('merge_app_settings', Merge, (caller, args) => {
    save(caller, { ...ownRow(caller, args), ...args.p_data });
    return null;
  });
}
