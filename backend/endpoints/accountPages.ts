import { escapeHtml, LOOPBACK_HOSTS } from '@workmosaic/shared';
import express from 'express';
import { z } from 'zod';
import { type AccountStore, mailAddress, mailCodeKind } from '../accountStore.ts';
import { type Backend, checked, Refusal } from '../backend.ts';
import { NAVIGATION, sendPage } from '../page.ts';

/** The addresses that the program listens on for the provider's answer. */
const ALLOWED_REDIRECT = /^http:\/\/127\.0\.0\.1:5368[2-6](?:\/|$)/;

const readForm = express.urlencoded({ extended: false });
const Form = z.record(z.string(), z.string());

/** What a person sees of the account service in a browser. */
export function accountPages(backend: Backend, accounts: AccountStore): void {
  providerPage(backend, accounts);
  sessionsPage(backend, accounts);
  makerPages(backend, accounts);
}

/** Plays the outside sign-in provider: whoever is named in the form is signed in. */
function providerPage({ http }: Backend, accounts: AccountStore): void {
  const readFlow = (source: z.infer<typeof Form>) => {
    const { redirect_to: redirectTo = '' } = source;
    if (!ALLOWED_REDIRECT.test(redirectTo)) throw new Refusal(400, 'redirect_to is not an allowed address');
    if (source.code_challenge_method !== 'S256' || !source.code_challenge) {
      throw new Refusal(400, 'code_challenge with the method S256 is required');
    }
    return { redirectTo: new URL(redirectTo), challenge: source.code_challenge };
  };

  http.get('/auth/v1/authorize', (request, response) => {
    readFlow(checked(Form, request.query));
    const hidden = ['redirect_to', 'code_challenge', 'code_challenge_method']
      .map((name) => `<input type="hidden" name="${name}" value="${escapeHtml(request.query[name])}">`)
      .join('');
    const known = accounts.newestUsers().map(({ email }) => `<option value="${escapeHtml(email)}">`);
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

  http.post('/auth/v1/authorize', readForm, (request, response) => {
    const { redirectTo, challenge } = readFlow(checked(Form, request.body));
    if (request.body.deny) {
      redirectTo.searchParams.set('error', 'access_denied');
      redirectTo.searchParams.set('error_description', 'The sign-in was cancelled at the provider');
      return response.redirect(303, redirectTo.href);
    }
    const email = mailAddress(request.body);
    const user = accounts.findUser('email', email) ?? accounts.createUser(email, request.body.name || null);
    accounts.confirm(user);
    redirectTo.searchParams.set('code', accounts.createProviderCode(user, challenge));
    response.redirect(303, redirectTo.href);
  });
}

/** Lets a developer end a session from outside, as the hosted service may do at any time. */
function sessionsPage({ http }: Backend, accounts: AccountStore): void {
  http.get('/sessions', (_request, response) => {
    const sessions = accounts.liveSessions().map(
      ({ id, email, created_at }) => `<article class="row"><div>${escapeHtml(email)}<br>
        <small>since ${new Date(created_at).toLocaleString('en-GB')}</small></div>
        <form method="post" action="/sessions/revoke"><button name="id" value="${id}">Revoke</button></form></article>`,
    );
    const asks = accounts.asksForConfirmation();
    sendPage(response, {
      title: 'Sessions · Local backend',
      content: `${NAVIGATION}<h1>Sessions</h1><p>A revoked session ends at the program's next token refresh.</p>
        ${sessions.join('') || '<article><p>Nobody is signed in.</p></article>'}
        <h1>New accounts</h1>
        <article class="row"><p>${asks ? 'They wait until their address is confirmed by mail.' : 'They can be used at once.'}</p>
        <form method="post" action="/sessions/confirmation"><button name="on" value="${asks ? '' : '1'}">
        ${asks ? 'Let them in at once' : 'Ask for a confirmation'}</button></form></article>`,
    });
  });
  http.post('/sessions/revoke', readForm, (request, response) => {
    accounts.revoke(checked(Form, request.body).id ?? '');
    response.redirect(303, '/sessions');
  });
  http.post('/sessions/confirmation', readForm, (request, response) => {
    accounts.askForConfirmation(Boolean(request.body?.on));
    response.redirect(303, '/sessions');
  });
}

/** The pages of the maker's web site that the program and its mails lead to. */
function makerPages({ http }: Backend, accounts: AccountStore): void {
  http.get('/auth/v1/verify', (request, response) => {
    const { token, type, redirect_to: goal } = request.query;
    try {
      accounts.redeemMailCode(mailAddress(request.query), String(token), mailCodeKind(type));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      response.status(error.status);
      return sendPage(response, {
        title: 'Link expired · Workmosaic',
        content: `<h1>This link no longer works</h1><p>Each works once, within an hour, and a newer mail replaces it.
          Return to Workmosaic and sign in. If your address isn't confirmed yet, it can send you a new mail.</p>`,
      });
    }
    // Like the hosted service, it leads only to addresses that are listed: those of this machine.
    const url = typeof goal === 'string' && URL.canParse(goal) ? new URL(goal) : null;
    const isListed = url?.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname);
    response.redirect(303, isListed ? url.href : '/emailconfirm');
  });
  http.get('/emailconfirm', (_request, response) =>
    sendPage(response, {
      title: 'Address confirmed · Workmosaic',
      content: '<h1>Your address is confirmed</h1><p>Return to Workmosaic and sign in.</p>',
    }),
  );
  http.get('/install-success', (_request, response) =>
    sendPage(response, {
      title: 'Welcome · Workmosaic',
      content: `<h1>Workmosaic is ready</h1>
        <p>Its window leads you through the first steps. Any address and password make an account: accounts live on
        this computer only, and what would be mailed to you shows up under <a href="/mails">Mails</a>.</p>`,
    }),
  );
}
