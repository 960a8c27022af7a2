import { createHash, randomBytes, randomInt, randomUUID, scryptSync, timingSafeEqual } from 'node:crypto';
import express from 'express';
import { type Backend, type Body, type Caller, Refusal } from '../backend.ts';
import { escapeHtml, NAVIGATION, sendPage } from '../page.ts';

const ACCESS_TOKEN_SEC = 3600;
/** A consumed refresh token presented again this soon was lost on its way and gets its successor once more. */
const REUSE_MS = 10_000;
const MAIL_CODE_MS = 3_600_000;
const MAIL_CODE_TRIES = 5;
const PROVIDER_CODE_MS = 300_000;
/** The addresses that the program listens on for the provider's answer. */
const ALLOWED_REDIRECT = /^http:\/\/127\.0\.0\.1:5368[2-6](?:\/|$)/;

interface User {
  id: string;
  email: string;
  password: string | null;
  name: string | null;
  confirmed_at: number | null;
  created_at: number;
}

interface RefreshToken {
  token: string;
  family: string;
  used_at: number | null;
  successor: string | null;
}

const refusal = (status: number, code: string, message: string) =>
  new Refusal(status, { error: { message }, error_code: code, msg: message });

const invalidGrant = (code: string, description: string) =>
  new Refusal(400, {
    error: 'invalid_grant',
    error_code: code,
    error_description: `Invalid Refresh Token: ${description}`,
  });

/** Sign-up, sign-in and sessions, as the hosted authentication service answers them. */
export function accountEndpoints(backend: Backend): void {
  const { db, http, now } = backend;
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
    CREATE TABLE IF NOT EXISTS auth_mail_codes (
      email TEXT PRIMARY KEY COLLATE NOCASE, code TEXT NOT NULL, sent_at INTEGER NOT NULL, tries INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS auth_provider_codes (
      code TEXT PRIMARY KEY, user_id TEXT NOT NULL, challenge TEXT NOT NULL, created_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS user_settings (
      user_id TEXT PRIMARY KEY REFERENCES auth_users (id) ON DELETE CASCADE, device_id TEXT, linked_at TEXT
    );`);
  backend.table('user_settings', { owner: 'user_id', allow: ['update'] });

  const userBy = (column: 'id' | 'email', value: string) =>
    db.prepare<[string], User>(`SELECT * FROM auth_users WHERE ${column} = ?`).get(value);

  const createUser = db.transaction((email: string, given: Partial<User>): User => {
    const user: User = {
      id: randomUUID(),
      email,
      password: null,
      name: null,
      confirmed_at: null,
      created_at: now(),
      ...given,
    };
    db.prepare(
      'INSERT INTO auth_users VALUES (@id, @email, @password, @name, @confirmed_at, @created_at)',
    ).run(user);
    db.prepare('INSERT INTO user_settings (user_id) VALUES (?)').run(user.id);
    return user;
  });

  const confirm = (user: User): void => {
    db.prepare('UPDATE auth_users SET confirmed_at = coalesce(confirmed_at, ?) WHERE id = ?').run(
      now(),
      user.id,
    );
  };

  const userRecord = (user: User) => ({
    id: user.id,
    email: user.email,
    created_at: new Date(user.created_at).toISOString(),
    user_metadata: user.name ? { name: user.name } : {},
  });

  const addRefreshToken = (family: string): string => {
    const token = randomBytes(24).toString('base64url');
    db.prepare('INSERT INTO auth_refresh_tokens (token, family) VALUES (?, ?)').run(token, family);
    return token;
  };

  const sessionAnswer = (user: User, family: string, refreshToken: string) => {
    const expiresAt = Math.floor(now() / 1000) + ACCESS_TOKEN_SEC;
    const record = userRecord(user);
    return {
      access_token: backend.signAccessToken({
        sub: user.id,
        email: user.email,
        session_id: family,
        exp: expiresAt,
        user_metadata: record.user_metadata,
      }),
      token_type: 'bearer',
      expires_in: ACCESS_TOKEN_SEC,
      expires_at: expiresAt,
      refresh_token: refreshToken,
      user: record,
    };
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
    if (!family) throw invalidGrant('refresh_token_not_found', 'Refresh Token Not Found');
    const user = userBy('id', family.user_id)!;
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
      throw invalidGrant('refresh_token_already_used', 'Already Used');
    }
    return sessionAnswer(user, token.family, successor.token);
  };

  const passwordSignIn = ({ email, password }: Body) => {
    const user = userBy('email', String(email));
    if (!user?.password || !passwordFits(String(password), user.password)) {
      throw refusal(400, 'invalid_credentials', 'Invalid login credentials');
    }
    if (user.confirmed_at === null) throw refusal(400, 'email_not_confirmed', 'Email not confirmed');
    return openSession(user);
  };

  const exchangeProviderCode = ({ auth_code, code_verifier }: Body) => {
    const stored = db
      .prepare<[string], { user_id: string; challenge: string; created_at: number }>(
        'DELETE FROM auth_provider_codes WHERE code = ? RETURNING *',
      )
      .get(String(auth_code));
    const challenge = createHash('sha256').update(String(code_verifier)).digest('base64url');
    if (!stored || stored.challenge !== challenge || now() - stored.created_at > PROVIDER_CODE_MS) {
      throw refusal(400, 'flow_state_not_found', 'Invalid or expired authorization code');
    }
    return openSession(userBy('id', stored.user_id)!);
  };

  const mailCode = (email: string): void => {
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    db.prepare('INSERT OR REPLACE INTO auth_mail_codes VALUES (?, ?, ?, 0)').run(email, code, now());
    backend.mail({
      to: email,
      subject: `${code} is your Workmosaic code`,
      text: `Type this code into Workmosaic to sign in: ${code}\nIt works once, within an hour.`,
    });
  };

  http.post('/auth/v1/token', (request, response) => {
    const grant = String(request.query.grant_type);
    const body: Body = request.body ?? {};
    if (grant === 'password') response.json(passwordSignIn(body));
    else if (grant === 'pkce') response.json(exchangeProviderCode(body));
    else if (grant === 'refresh_token') response.json(refresh(body.refresh_token));
    else throw refusal(400, 'validation_failed', 'Unsupported grant type');
  });

  http.post('/auth/v1/signup', (request, response) => {
    const email = mailAddress(request.body);
    const password = String(request.body.password ?? '');
    if (password.length < 6) {
      throw refusal(422, 'weak_password', 'Password should be at least 6 characters');
    }
    const existing = userBy('email', email);
    if (existing && existing.confirmed_at !== null) {
      throw refusal(422, 'user_already_exists', 'User already registered');
    }
    const user = existing ?? createUser(email, {});
    db.prepare('UPDATE auth_users SET password = ? WHERE id = ?').run(hashPassword(password), user.id);
    mailCode(email);
    response.json({ user: userRecord(user) });
  });

  http.post('/auth/v1/otp', (request, response) => {
    const email = mailAddress(request.body);
    if (!userBy('email', email)) {
      if (request.body.create_user === false)
        throw refusal(422, 'otp_disabled', 'Signups not allowed for otp');
      createUser(email, {});
    }
    mailCode(email);
    response.json({});
  });

  http.post('/auth/v1/resend', (request, response) => {
    const user = userBy('email', mailAddress(request.body));
    if (user && user.confirmed_at === null) mailCode(user.email);
    response.json({});
  });

  http.post('/auth/v1/verify', (request, response) => {
    const email = mailAddress(request.body);
    const stored = db
      .prepare<[string], { code: string; sent_at: number }>(
        'UPDATE auth_mail_codes SET tries = tries + 1 WHERE email = ? RETURNING *',
      )
      .get(email) as { code: string; sent_at: number; tries: number } | undefined;
    const user = userBy('email', email);
    const good =
      user &&
      stored?.code === String(request.body.token) &&
      stored.tries <= MAIL_CODE_TRIES &&
      now() - stored.sent_at <= MAIL_CODE_MS;
    if (!good) throw refusal(403, 'otp_expired', 'Token has expired or is invalid');
    db.prepare('DELETE FROM auth_mail_codes WHERE email = ?').run(email);
    confirm(user);
    response.json(openSession(user));
  });

  http.post('/auth/v1/logout', (request, response) => {
    revoke(backend.callerOf(request).sessionId);
    response.status(204).end();
  });

  backend.edgeFunction('mint-auth-session', (caller: Caller) => {
    if (!liveFamily(caller.sessionId)) throw new Refusal(401, 'Session not found');
    return openSession(userBy('id', caller.id)!);
  });

  addProviderPage();
  addSessionsPage();

  /** Plays the outside sign-in provider: whoever is named in the form is signed in. */
  function addProviderPage(): void {
    const readFlow = (source: Body) => {
      const redirectTo = String(source.redirect_to);
      if (!ALLOWED_REDIRECT.test(redirectTo)) throw new Refusal(400, 'redirect_to is not an allowed address');
      if (source.code_challenge_method !== 'S256' || !source.code_challenge) {
        throw new Refusal(400, 'code_challenge with the method S256 is required');
      }
      return { redirectTo: new URL(redirectTo), challenge: String(source.code_challenge) };
    };

    http.get('/auth/v1/authorize', (request, response) => {
      readFlow(request.query);
      const hidden = ['redirect_to', 'code_challenge', 'code_challenge_method']
        .map((name) => `<input type="hidden" name="${name}" value="${escapeHtml(request.query[name])}">`)
        .join('');
      const known = db
        .prepare<[], User>('SELECT * FROM auth_users ORDER BY created_at DESC LIMIT 20')
        .all()
        .map((user) => `<option value="${escapeHtml(user.email)}">`);
      sendPage(response, {
        title: 'Sign in · Local provider',
        content: `<h1>Sign in to Workmosaic</h1>
          <p>This page stands for an outside sign-in provider. Any address will do; no mail is sent.</p>
          <form class="card" method="post" action="/auth/v1/authorize">${hidden}
            <label>E-mail <input name="email" type="email" list="known" required autofocus></label>
            <datalist id="known">${known.join('')}</datalist>
            <label>Name <input name="name" autocomplete="name"></label>
            <div class="row"><button name="deny" value="1" formnovalidate>Cancel</button>
            <button class="primary">Continue</button></div>
          </form>`,
      });
    });

    http.post('/auth/v1/authorize', express.urlencoded({ extended: false }), (request, response) => {
      const { redirectTo, challenge } = readFlow(request.body ?? {});
      if (request.body.deny) {
        redirectTo.searchParams.set('error', 'access_denied');
        redirectTo.searchParams.set('error_description', 'The sign-in was cancelled at the provider');
        return response.redirect(303, redirectTo.href);
      }
      const email = mailAddress(request.body);
      const user = userBy('email', email) ?? createUser(email, { name: request.body.name || null });
      confirm(user);
      const code = randomUUID();
      db.prepare('INSERT INTO auth_provider_codes VALUES (?, ?, ?, ?)').run(code, user.id, challenge, now());
      redirectTo.searchParams.set('code', code);
      response.redirect(303, redirectTo.href);
    });
  }

  /** Lets a developer end a session from outside, as the hosted service may do at any time. */
  function addSessionsPage(): void {
    http.get('/sessions', (_request, response) => {
      const sessions = db
        .prepare<[], { id: string; email: string; created_at: number }>(
          `SELECT f.id, u.email, f.created_at FROM auth_families f JOIN auth_users u ON u.id = f.user_id
           WHERE f.revoked_at IS NULL ORDER BY f.created_at DESC LIMIT 100`,
        )
        .all()
        .map(
          ({ id, email, created_at }) => `<article class="row"><div>${escapeHtml(email)}<br>
            <small>since ${new Date(created_at).toLocaleString('en-GB')}</small></div>
            <form method="post" action="/sessions/revoke"><button name="id" value="${id}">Revoke</button></form></article>`,
        );
      sendPage(response, {
        title: 'Sessions · Local backend',
        content: `${NAVIGATION}<h1>Sessions</h1><p>A revoked session ends at the program's next token refresh.</p>
          ${sessions.join('') || '<article><p>Nobody is signed in.</p></article>'}`,
      });
    });
    http.post('/sessions/revoke', express.urlencoded({ extended: false }), (request, response) => {
      revoke(String(request.body?.id));
      response.redirect(303, '/sessions');
    });
  }
}

function mailAddress(body: Body | undefined): string {
  const email = String(body?.email ?? '').trim();
  if (!/^[^\s@]+@[^\s@]+$/.test(email))
    throw refusal(400, 'validation_failed', 'Unable to validate email address');
  return email;
}

function hashPassword(password: string): string {
  const salt = randomBytes(16);
  return `${salt.toString('hex')}:${scryptSync(password, salt, 32).toString('hex')}`;
}

function passwordFits(password: string, stored: string): boolean {
  const [salt, hash] = stored.split(':').map((part) => Buffer.from(part, 'hex'));
  return timingSafeEqual(scryptSync(password, salt, 32), hash);
}
