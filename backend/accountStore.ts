import { createHash, randomBytes, randomInt, randomUUID, scryptSync, timingSafeEqual } from 'node:crypto';
import { ONE_HOUR_MS } from '@workmosaic/shared';
import { type Backend, type Body, Refusal } from './backend.ts';

/**
 * A used refresh token that comes again this soon gets the same successor once more, as the first answer was probably
 * lost. The time is longer than the program waits before it asks again, or a slow answer would end the session.
 */
const REUSE_MS = 30_000;
const MAIL_CODE_MS = ONE_HOUR_MS;
const MAIL_CODE_DIGITS = 8;
const PROVIDER_CODE_MS = 300_000;
const WRONG_TRIES_MS = ONE_HOUR_MS;
/** For each address, within `WRONG_TRIES_MS`. Passwords get more, as they have more values and more typing errors. */
const MOST_WRONG_TRIES = { code: 5, password: 10 };

export interface User {
  id: string;
  email: string;
  password: string | null;
  name: string | null;
  confirmed_at: number | null;
  created_at: number;
}

export interface LiveSession {
  id: string;
  email: string;
  created_at: number;
}

interface RefreshToken {
  token: string;
  family: string;
  used_at: number | null;
  successor: string | null;
}

export type AccountStore = ReturnType<typeof createAccountStore>;

/** The account service's refusal, in the form that its clients read. */
export const refusal = (status: number, error_code: string, msg: string) =>
  new Refusal(status, { code: status, error_code, msg });

/** What a mailed code proves: the owner of a new address, or somebody known who comes without a password. */
type MailCodeKind = 'signup' | 'recovery';

/**
 * People and their sessions. A session is a family of refresh tokens of which only the newest is valid, as each refresh
 * replaces the token that it was asked with. A used token that comes back ends the session, for it may be stolen.
 */
export function createAccountStore({ db, now, accessTokenSec, signAccessToken }: Backend) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS auth_users (
      id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE COLLATE NOCASE, password TEXT, name TEXT,
      confirmed_at INTEGER, created_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS auth_families (
      id TEXT PRIMARY KEY, user_id TEXT NOT NULL REFERENCES auth_users (id) ON DELETE CASCADE,
      created_at INTEGER NOT NULL, revoked_at INTEGER
    );
    CREATE TABLE IF NOT EXISTS auth_refresh_tokens (
      token TEXT PRIMARY KEY, family TEXT NOT NULL REFERENCES auth_families (id) ON DELETE CASCADE,
      used_at INTEGER, successor TEXT
    );
    -- The column tries is no longer used: auth_wrong_tries counts them.
    CREATE TABLE IF NOT EXISTS auth_mail_codes (
      email TEXT PRIMARY KEY COLLATE NOCASE, code TEXT NOT NULL, sent_at INTEGER NOT NULL, tries INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS auth_wrong_tries (
      email TEXT NOT NULL COLLATE NOCASE, proof TEXT NOT NULL, tried_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS auth_provider_codes (
      code TEXT PRIMARY KEY, user_id TEXT NOT NULL, challenge TEXT NOT NULL, created_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS auth_options (name TEXT PRIMARY KEY, value INTEGER NOT NULL);
    CREATE TABLE IF NOT EXISTS user_settings (
      user_id TEXT PRIMARY KEY REFERENCES auth_users (id) ON DELETE CASCADE, device_id TEXT, linked_at TEXT
    );`);
  if (!db.prepare("SELECT 1 FROM pragma_table_info('auth_mail_codes') WHERE name = 'kind'").get()) {
    db.exec("ALTER TABLE auth_mail_codes ADD COLUMN kind TEXT NOT NULL DEFAULT 'signup'");
  }

  // --- people -----------------------------------------------------------------------------------------------

  const findUser = (column: 'id' | 'email', value: string) =>
    db.prepare<[string], User>(`SELECT * FROM auth_users WHERE ${column} = ?`).get(value);

  const createUser = db.transaction((email: string, name: string | null = null): User => {
    const user = { id: randomUUID(), email, password: null, name, confirmed_at: null, created_at: now() };
    db.prepare(
      'INSERT INTO auth_users VALUES (@id, @email, @password, @name, @confirmed_at, @created_at)',
    ).run(user);
    db.prepare('INSERT INTO user_settings (user_id) VALUES (?)').run(user.id);
    return user;
  });

  const confirm = (user: User): void => {
    user.confirmed_at ??= now();
    db.prepare('UPDATE auth_users SET confirmed_at = ? WHERE id = ?').run(user.confirmed_at, user.id);
  };

  const setPassword = (user: User, password: string): void => {
    db.prepare('UPDATE auth_users SET password = ? WHERE id = ?').run(hashPassword(password), user.id);
  };

  const publicRecord = (user: User) => ({
    id: user.id,
    aud: 'authenticated',
    role: 'authenticated',
    email: user.email,
    ...(user.confirmed_at !== null && { email_confirmed_at: new Date(user.confirmed_at).toISOString() }),
    created_at: new Date(user.created_at).toISOString(),
    identities: [{ provider: 'email', email: user.email }] as object[],
    // Outside sign-in providers send the name under both keys.
    user_metadata: user.name ? { name: user.name, full_name: user.name } : {},
  });

  // --- sessions ---------------------------------------------------------------------------------------------

  const sessionAnswer = (user: User, family: string, refresh_token: string) => {
    const iat = Math.floor(now() / 1000);
    const expires_in = accessTokenSec();
    const expires_at = iat + expires_in;
    const record = publicRecord(user);
    const { user_metadata } = record;
    return {
      access_token: signAccessToken({
        sub: user.id,
        email: user.email,
        session_id: family,
        iat,
        exp: expires_at,
        user_metadata,
      }),
      token_type: 'bearer',
      expires_in,
      expires_at,
      refresh_token,
      user: record,
    };
  };

  const addRefreshToken = (family: string): string => {
    const token = randomBytes(24).toString('base64url');
    db.prepare('INSERT INTO auth_refresh_tokens (token, family) VALUES (?, ?)').run(token, family);
    return token;
  };

  const openSession = (user: User) => {
    const family = randomUUID();
    db.prepare('INSERT INTO auth_families (id, user_id, created_at) VALUES (?, ?, ?)').run(
      family,
      user.id,
      now(),
    );
    return sessionAnswer(user, family, addRefreshToken(family));
  };

  const revoke = (family: string): void => {
    db.prepare('UPDATE auth_families SET revoked_at = coalesce(revoked_at, ?) WHERE id = ?').run(
      now(),
      family,
    );
  };

  const liveFamily = (id: string) =>
    db
      .prepare<[string], { user_id: string }>(
        'SELECT user_id FROM auth_families WHERE id = ? AND revoked_at IS NULL',
      )
      .get(id);

  const findToken = (token: unknown) =>
    db
      .prepare<[string], RefreshToken>('SELECT * FROM auth_refresh_tokens WHERE token = ?')
      .get(String(token));

  const refresh = (given: unknown) => {
    const token = findToken(given);
    const family = token && liveFamily(token.family);
    if (!family) {
      throw refusal(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found');
    }
    const user = findUser('id', family.user_id)!;
    if (token.used_at === null) {
      const successor = addRefreshToken(token.family);
      db.prepare('UPDATE auth_refresh_tokens SET used_at = ?, successor = ? WHERE token = ?').run(
        now(),
        successor,
        token.token,
      );
      return sessionAnswer(user, token.family, successor);
    }
    const successor = findToken(token.successor);
    if (now() - token.used_at > REUSE_MS || !successor || successor.used_at !== null) {
      revoke(token.family);
      throw refusal(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used');
    }
    return sessionAnswer(user, token.family, successor.token);
  };

  // --- proofs of identity -----------------------------------------------------------------------------------

  /**
   * The user with this address, if their code or password is right. After too many wrong tries all are refused for some
   * time. The tries are counted for the address and not for a code, or each new code would allow further guesses.
   */
  const checkProof = (
    email: string,
    proof: keyof typeof MOST_WRONG_TRIES,
    isRight: (user: User) => boolean,
    refused: Refusal,
  ): User => {
    db.prepare('DELETE FROM auth_wrong_tries WHERE tried_at NOT BETWEEN ? AND ?').run(
      now() - WRONG_TRIES_MS,
      now(),
    );
    const ofAddress = 'FROM auth_wrong_tries WHERE email = ? AND proof = ?';
    const tries = db.prepare(`SELECT count(*) ${ofAddress}`).pluck().get(email, proof) as number;
    if (tries >= MOST_WRONG_TRIES[proof]) {
      throw refusal(429, 'over_request_rate_limit', 'Too many wrong tries. Try again in an hour.');
    }
    const user = findUser('email', email);
    if (!user || !isRight(user)) {
      db.prepare('INSERT INTO auth_wrong_tries VALUES (?, ?, ?)').run(email, proof, now());
      throw refused;
    }
    db.prepare(`DELETE ${ofAddress}`).run(email, proof);
    return user;
  };

  const checkPassword = (email: string, password: string): User => {
    const user = checkProof(
      email,
      'password',
      (known) => known.password !== null && passwordFits(password, known.password),
      refusal(400, 'invalid_credentials', 'Invalid login credentials'),
    );
    if (user.confirmed_at === null) throw refusal(400, 'email_not_confirmed', 'Email not confirmed');
    return user;
  };

  const createMailCode = (email: string, kind: MailCodeKind): string => {
    const code = String(randomInt(10 ** MAIL_CODE_DIGITS)).padStart(MAIL_CODE_DIGITS, '0');
    db.prepare(
      'INSERT OR REPLACE INTO auth_mail_codes (email, code, sent_at, tries, kind) VALUES (?, ?, ?, 0, ?)',
    ).run(email, code, now(), kind);
    return code;
  };

  /**
   * Confirms the address too, since only its owner can know the mailed code. A code works once, and only for the kind
   * it was sent for; "email" means either.
   */
  const redeemMailCode = (email: string, code: string, kind: MailCodeKind | 'email'): User => {
    const spend = db.prepare(
      "DELETE FROM auth_mail_codes WHERE email = ? AND code = ? AND sent_at >= ? AND ? IN ('email', kind)",
    );
    const user = checkProof(
      email,
      'code',
      () => spend.run(email, code, now() - MAIL_CODE_MS, kind).changes > 0,
      refusal(403, 'otp_expired', 'Token has expired or is invalid'),
    );
    confirm(user);
    return user;
  };

  const createProviderCode = (user: User, challenge: string): string => {
    const code = randomUUID();
    db.prepare('INSERT INTO auth_provider_codes VALUES (?, ?, ?, ?)').run(code, user.id, challenge, now());
    return code;
  };

  const redeemProviderCode = (code: string, verifier: string): User => {
    const stored = db
      .prepare<[string], { user_id: string; challenge: string; created_at: number }>(
        'DELETE FROM auth_provider_codes WHERE code = ? RETURNING *',
      )
      .get(code);
    const challenge = createHash('sha256').update(verifier).digest('base64url');
    if (!stored || stored.challenge !== challenge || now() - stored.created_at > PROVIDER_CODE_MS) {
      throw refusal(404, 'flow_state_not_found', 'invalid flow state, no valid flow state found');
    }
    return findUser('id', stored.user_id)!;
  };

  return {
    findUser,
    createUser,
    confirm,
    setPassword,
    publicRecord,
    newestUsers: () =>
      db.prepare<[], User>('SELECT * FROM auth_users ORDER BY created_at DESC LIMIT 20').all(),

    openSession,
    refresh,
    revoke,
    isLive: (family: string): boolean => liveFamily(family) !== undefined,
    liveSessions: () =>
      db
        .prepare<[], LiveSession>(
          `SELECT f.id, u.email, f.created_at FROM auth_families f JOIN auth_users u ON u.id = f.user_id
           WHERE f.revoked_at IS NULL ORDER BY f.created_at DESC LIMIT 100`,
        )
        .all(),

    checkPassword,
    createMailCode,
    redeemMailCode,
    createProviderCode,
    redeemProviderCode,

    /** Whether a new account waits until its address was confirmed by mail. Off, so that the first start is easy. */
    asksForConfirmation: (): boolean =>
      db.prepare('SELECT 1 FROM auth_options WHERE name = ? AND value = 1').get('confirm') !== undefined,
    askForConfirmation: (on: boolean): void => {
      db.prepare('INSERT OR REPLACE INTO auth_options VALUES (?, ?)').run('confirm', Number(on));
    },
  };
}

export function mailAddress(body: Body | undefined): string {
  const email = typeof body?.email === 'string' ? body.email.trim() : '';
  if (!/^[^\s@]+@[^\s@]+$/.test(email)) {
    throw refusal(400, 'validation_failed', 'Unable to validate email address');
  }
  return email;
}

export function mailCodeKind(type: unknown): MailCodeKind | 'email' {
  return type === 'signup' || type === 'email' ? type : 'recovery';
}

function hashPassword(password: string): string {
  const salt = randomBytes(16);
  return `${salt.toString('hex')}:${scryptSync(password, salt, 32).toString('hex')}`;
}

function passwordFits(password: string, stored: string): boolean {
  const [salt, hash] = stored.split(':').map((part) => Buffer.from(part, 'hex'));
  return timingSafeEqual(scryptSync(password, salt, 32), hash);
}
