import { createHash, randomBytes } from 'node:crypto';
import { ONE_HOUR_MS, type TicketSource } from '@workmosaic/shared';
import type { Backend } from '../backend.ts';

const ACCESS_MS = 8 * ONE_HOUR_MS;

export const newSecret = (): string => randomBytes(24).toString('hex');
export const digestOf = (secret: string): string => createHash('sha256').update(secret).digest('base64url');

/** The token pairs that one played vendor has issued, kept as digests. A refresh ends both old tokens. */
export function createGrants({ db, now }: Backend, vendor: TicketSource) {
  db.exec(`CREATE TABLE IF NOT EXISTS vendor_grants (
    vendor TEXT NOT NULL, client_id TEXT NOT NULL, access TEXT NOT NULL, refresh TEXT NOT NULL, expires_at INTEGER NOT NULL
  )`);

  function issue(clientId: string) {
    const [access_token, refresh_token] = [`access_${newSecret()}`, `refresh_${newSecret()}`];
    db.prepare('INSERT INTO vendor_grants VALUES (?, ?, ?, ?, ?)').run(
      vendor,
      clientId,
      digestOf(access_token),
      digestOf(refresh_token),
      now() + ACCESS_MS,
    );
    return { access_token, refresh_token, token_type: 'bearer', expires_in: ACCESS_MS / 1000 };
  }

  return {
    issue,

    refresh(clientId: string, token: string) {
      const spent = db
        .prepare('DELETE FROM vendor_grants WHERE vendor = ? AND client_id = ? AND refresh = ?')
        .run(vendor, clientId, digestOf(token));
      return spent.changes > 0 ? issue(clientId) : null;
    },

    /** The grant of an access token that is still valid. */
    find: (token: string) =>
      db
        .prepare<unknown[], { client_id: string; expires_at: number }>(
          'SELECT client_id, expires_at FROM vendor_grants WHERE vendor = ? AND access = ? AND expires_at > ?',
        )
        .get(vendor, digestOf(token), now()),

    revoke: (token: string) =>
      db
        .prepare('DELETE FROM vendor_grants WHERE vendor = ? AND access = ? AND expires_at > ?')
        .run(vendor, digestOf(token), now()).changes > 0,

    count: () =>
      db.prepare('SELECT COUNT(*) FROM vendor_grants WHERE vendor = ?').pluck().get(vendor) as number,
    expireAll: () => void db.prepare('UPDATE vendor_grants SET expires_at = 0 WHERE vendor = ?').run(vendor),
    revokeAll: () => void db.prepare('DELETE FROM vendor_grants WHERE vendor = ?').run(vendor),
  };
}
