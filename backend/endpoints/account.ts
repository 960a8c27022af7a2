import { randomUUID } from 'node:crypto';
import type { Request } from 'express';
import { z } from 'zod';
import { createAccountStore, mailAddress, mailCodeKind, refusal, type User } from '../accountStore.ts';
import { type Backend, checked, Refusal } from '../backend.ts';
import { accountPages } from './accountPages.ts';

const SHORTEST_PASSWORD = 6;

/** A missing text counts as empty, so that the check that needs it refuses it with its own message. */
const text = z.string().default('');
const Proofs = z.object({
  email: text,
  password: text,
  token: text,
  type: text,
  auth_code: text,
  code_verifier: text,
  refresh_token: text,
});

/** Sign-up, sign-in and sessions, as the hosted account service answers them. */
export function accountEndpoints(backend: Backend): void {
  const { http } = backend;
  const accounts = createAccountStore(backend);
  backend.table('user_settings', { owner: 'user_id', allow: ['update'] });

  /** The link of the mail leads on to the address that the request names in its query. */
  const sendCode = (user: User, { query }: Request): void => {
    const kind = user.confirmed_at === null ? 'signup' : 'recovery';
    const code = accounts.createMailCode(user.email, kind);
    const proof = new URLSearchParams({ email: user.email, token: code, type: kind });
    if (typeof query.redirect_to === 'string') proof.set('redirect_to', query.redirect_to);
    backend.mail({
      to: user.email,
      subject: `${code} is your Workmosaic code`,
      text: `Type this code into Workmosaic: ${code}\nOr confirm your address here: ${backend.url()}/auth/v1/verify?${proof}\nEither works once, within an hour.`,
    });
  };

  http.post('/auth/v1/token', (request, response) => {
    const body = checked(Proofs, request.body);
    const grants: Record<string, () => object> = {
      password: () => accounts.openSession(accounts.checkPassword(body.email, body.password)),
      pkce: () => accounts.openSession(accounts.redeemProviderCode(body.auth_code, body.code_verifier)),
      refresh_token: () => accounts.refresh(body.refresh_token),
    };
    const grant = String(request.query.grant_type);
    if (!Object.hasOwn(grants, grant)) throw refusal(400, 'validation_failed', 'Unsupported grant type');
    response.json(grants[grant]());
  });

  http.post('/auth/v1/signup', (request, response) => {
    const email = mailAddress(request.body);
    const { password } = checked(Proofs, request.body);
    if (password.length < SHORTEST_PASSWORD) {
      throw refusal(422, 'weak_password', `Password should be at least ${SHORTEST_PASSWORD} characters.`);
    }
    const known = accounts.findUser('email', email);
    if (known && known.confirmed_at !== null) {
      if (!accounts.asksForConfirmation()) {
        throw refusal(422, 'user_already_exists', 'User already registered');
      }
      // Tells nobody whether an address has an account: no mail is sent, and only the missing identity gives it away.
      const invented = {
        ...known,
        id: randomUUID(),
        name: null,
        confirmed_at: null,
        created_at: backend.now(),
      };
      return void response.json({ ...accounts.publicRecord(invented), role: '', identities: [] });
    }
    const user = known ?? accounts.createUser(email);
    // Nobody knows yet whose address it is, so whoever comes second must not replace the password.
    if (!known) accounts.setPassword(user, password);
    if (accounts.asksForConfirmation()) {
      sendCode(user, request);
      response.json(accounts.publicRecord(user));
    } else {
      accounts.confirm(user);
      response.json(accounts.openSession(user));
    }
  });

  http.post('/auth/v1/otp', (request, response) => {
    const email = mailAddress(request.body);
    const known = accounts.findUser('email', email);
    if (!known && request.body.create_user === false) {
      throw refusal(422, 'otp_disabled', 'Signups not allowed for otp');
    }
    sendCode(known ?? accounts.createUser(email), request);
    response.json({});
  });

  http.post('/auth/v1/resend', (request, response) => {
    const user = accounts.findUser('email', mailAddress(request.body));
    if (user && user.confirmed_at === null) sendCode(user, request);
    response.json({});
  });

  http.post('/auth/v1/verify', (request, response) => {
    const email = mailAddress(request.body);
    const { token, type } = checked(Proofs, request.body);
    response.json(accounts.openSession(accounts.redeemMailCode(email, token, mailCodeKind(type))));
  });

  http.post('/auth/v1/logout', (request, response) => {
    accounts.revoke(backend.callerOf(request).sessionId);
    response.status(204).end();
  });

  backend.edgeFunction('mint-auth-session', z.object({}), (caller) => {
    if (!accounts.isLive(caller.sessionId)) throw new Refusal(401, 'Session not found');
    return accounts.openSession(accounts.findUser('id', caller.id)!);
  });

  accountPages(backend, accounts);
}
