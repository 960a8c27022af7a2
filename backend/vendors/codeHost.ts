import { PLAYED_CODE_HOST_APP } from '@workmosaic/shared';
import express, { Router } from 'express';
import { z } from 'zod';
import { type Body, checked, Refusal } from '../backend.ts';
import { sendPage } from '../page.ts';
import { digestOf } from './grants.ts';
import type { PlayedVendor } from './playedVendor.ts';
import { changedAt, finishedAt, PERSON, type Ticket } from './tickets.ts';

const { slug, clientId, clientSecret } = PLAYED_CODE_HOST_APP;

const AuthorizeQuery = z.object({
  client_id: z.literal(clientId),
  redirect_uri: z.url(),
  state: z.string(),
  code_challenge: z.string(),
  code_challenge_method: z.literal('S256'),
});

/** The code host: a registered app's sign-in with PKCE and rotating tokens, and the REST calls that read issues. */
export function playCodeHost(vendor: PlayedVendor): void {
  const { routes, grants } = vendor;

  routes.get('/login/oauth/authorize', (request, response) => {
    const { redirect_uri, code_challenge, state } = checked(AuthorizeQuery, request.query);
    vendor.askConsent(response, {
      clientId,
      redirectUri: redirect_uri,
      codeChallenge: code_challenge,
      state,
    });
  });

  // A code host answers with status 200 even if it refuses the token.
  routes.post('/login/oauth/access_token', express.urlencoded(), (request, response) => {
    response.json(answerTokenRequest(vendor, request.body ?? {}));
  });

  routes.delete(`/api/applications/${clientId}/token`, (request, response) => {
    if (request.get('authorization') !== `Basic ${btoa(`${clientId}:${clientSecret}`)}`)
      throw new Refusal(401, 'Bad credentials');
    response.status(grants.revoke(String(request.body?.access_token)) ? 204 : 404).end();
  });

  routes.get(`/apps/${slug}/installations/new`, (_request, response) => {
    sendPage(response, {
      title: 'Install Workmosaic',
      content:
        '<h1>Install Workmosaic</h1><p>On the played code host the app is installed in every repository already.</p>',
    });
  });

  routes.use('/api', restApi(vendor));
}

function answerTokenRequest({ grants, codes }: PlayedVendor, form: Body): object {
  if (form.client_id !== clientId || form.client_secret !== clientSecret)
    return { error: 'incorrect_client_credentials' };
  if (form.grant_type === 'refresh_token') {
    return grants.refresh(clientId, String(form.refresh_token)) ?? { error: 'bad_refresh_token' };
  }
  const allowed = codes.get(form.code);
  codes.delete(form.code);
  const isProven =
    allowed?.codeChallenge === digestOf(String(form.code_verifier)) &&
    allowed.redirectUri === form.redirect_uri;
  return isProven ? grants.issue(clientId) : { error: 'bad_verification_code' };
}

function restApi({ grants, tickets, url, now }: PlayedVendor): Router {
  const stateOf = ({ state }: Ticket) => (state === 'done' ? 'closed' : 'open');
  const issueOf = (ticket: Ticket) => ({
    node_id: `I_${ticket.number}`,
    number: ticket.number,
    repository_url: `${url}/api/repos/${ticket.project}`,
    html_url: `${url}/${ticket.project}/issues/${ticket.number}`,
    title: ticket.title,
    body: ticket.body || null,
    state: stateOf(ticket),
    assignees: [{ id: 1, login: PERSON.login }],
    updated_at: changedAt(ticket, now()),
    closed_at: finishedAt(ticket, now()),
  });
  const api = Router();

  api.use((request, _response, next) => {
    if (!grants.find(request.get('authorization')?.replace(/^Bearer /, '') ?? ''))
      throw new Refusal(401, 'Bad credentials');
    next();
  });

  api.get('/user', (_request, response) => void response.json({ login: PERSON.login }));

  api.get('/user/installations', (_request, response) => {
    response.json({ total_count: 1, installations: [{ id: 1, suspended_at: null }] });
  });

  api.get('/user/repos', (request, response) => {
    const repos = [...new Set(tickets.map(({ project }) => project))].map((name) => {
      const issues = tickets.filter(({ project }) => project === name);
      return {
        full_name: name,
        has_issues: true,
        open_issues_count: issues.filter((issue) => stateOf(issue) === 'open').length,
        pushed_at: changedAt(issues[0], now()),
      };
    });
    response.json(Number(request.query.page ?? 1) === 1 ? repos : []);
  });

  api.get('/repos/:owner/:repo/issues', ({ params, query }, response) => {
    const issues = tickets.filter(
      (ticket) =>
        ticket.project === `${params.owner}/${params.repo}` &&
        stateOf(ticket) === query.state &&
        query.assignee === PERSON.login,
    );
    response.json(issues.map(issueOf));
  });

  api.get('/repos/:owner/:repo/issues/:number', ({ params: { owner, repo, number } }, response) => {
    const ticket = tickets.find((each) => `${each.project}#${each.number}` === `${owner}/${repo}#${number}`);
    if (!ticket) throw new Refusal(404, 'Not Found');
    response.json(issueOf(ticket));
  });

  return api;
}
