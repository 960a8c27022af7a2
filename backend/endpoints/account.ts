import { z } from 'zod';
import { createAccountStore, mailAddress, refusal } from '../accountStore.ts';
import { type Backend, checked, Refusal } from '../backend.ts';
import { accountPages } from './accountPages.ts';

const SHORTEST_PASSWORD = 6;

/** A missing text counts as empty, so that the check that needs it refuses it with its own message. */
const text = z.string().default('');
const Proofs = z.object({
  email: text,
  password: text,
  token: text,
  auth_code: text,
  code_verifier: text,
  refresh_token: text,
});

/** Sign-up, sign-in and sessions, as the hosted account service answers them. */
export function accountEndpoints(backend: Backend): void {
  const { http } = backend;
  const accounts = createAccountStore(backend);
  backend.table('user_settings', { owner: 'user_id', allow: ['update'] });

  const sendCode = (email: string): void => {
    const code = accounts.createMailCode(email);
    const link = `${backend.url()}/auth/v1/verify?${new URLSearchParams({ email, token: code })}`;
    backend.mail({
      to: email,
      subject: `${code} is your Workmosaic code`,
      text: `Type this code into Workmosaic: ${code}\nOr confirm your address here: ${link}\nEither works once, within an hour.`,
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
      throw refusal(422, 'weak_password', `Password should be at least ${SHORTEST_PASSWORD} characters`);
    }
    const known = accounts.findUser('email', email);
    if (known && known.confirmed_at !== null) {
      throw refusal(422, 'user_already_exists', 'User already registered');
    }
    const user = known ?? accounts.createUser(email);
    accounts.setPassword(user, password);
    if (accounts.asksForConfirmation()) {
      sendCode(email);
      response.json({ user: accounts.publicRecord(user) });
    } else {
      accounts.confirm(user);
      response.json({ user: accounts.publicRecord(user), session: accounts.openSession(user) });
    }
  });

  http.post('/auth/v1/otp', (request, response) => {
    const email = mailAddress(request.body);
    if (!accounts.findUser('email', email)) {
      if (request.body.create_user === false) {
        throw refusal(422, 'otp_disabled', 'Signups not allowed for otp');
      }
      accounts.createUser(email);
    }
    sendCode(email);
    response.json({});
  });

  http.post('/auth/v1/resend', (request, response) => {
    const user = accounts.findUser('email', mailAddress(request.body));
    if (user && user.confirmed_at === null) sendCode(user.email);
    response.json({});
  });

  http.post('/auth/v1/verify', (request, response) => {
    const email = mailAddress(request.body);
    response.json(accounts.openSession(accounts.redeemMailCode(email, checked(Proofs, request.body).token)));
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
