import { escapeHtml, PLAYED_VENDORS_PATH, type TicketSource } from '@workmosaic/shared';
import express, { type Response, Router } from 'express';
import { z } from 'zod';
import { type Backend, checked, Refusal } from '../backend.ts';
import { sendPage } from '../page.ts';
import { createGrants, newSecret } from './grants.ts';
import { PERSON, ticketsOf, VENDOR_NAMES } from './tickets.ts';

/** A program's request to read the person's tickets. */
export interface Authorization {
  clientId: string;
  redirectUri: string;
  codeChallenge: string;
  state?: string;
}

export type PlayedVendor = ReturnType<typeof createPlayedVendor>;

const Decision = z.object({ request: z.string(), decision: z.enum(['allow', 'deny']) });

/** What all played vendors have in common: pages for their tickets, a consent page, and the codes and tokens. */
export function createPlayedVendor(backend: Backend, id: TicketSource) {
  const path = `${PLAYED_VENDORS_PATH}/${id}`;
  const name = VENDOR_NAMES[id];
  const tickets = ticketsOf(id);
  const waitingForConsent = new Map<string, Authorization>();
  const codes = new Map<string, Authorization>();
  const routes = Router();

  routes.post('/consent', express.urlencoded(), (request, response) => {
    const { request: requestId, decision } = checked(Decision, request.body);
    const authorization = waitingForConsent.get(requestId);
    if (!authorization) throw new Refusal(400, 'This request has been answered already');
    waitingForConsent.delete(requestId);
    const back = new URL(authorization.redirectUri);
    if (decision === 'allow') {
      const code = newSecret();
      codes.set(code, authorization);
      back.searchParams.set('code', code);
    } else {
      back.searchParams.set('error', 'access_denied');
    }
    if (authorization.state) back.searchParams.set('state', authorization.state);
    response.redirect(303, back.href);
  });

  // Each vendor words a ticket's address in its own way, and all end in its number.
  routes.get(
    ['/browse/:last', '/issue/:last', '/tasks/:last', '/:owner/:repo/issues/:last'],
    (request, response, next) => {
      const ticket = tickets.find(
        ({ number }) => String(number) === String(request.params.last).split('-').pop(),
      );
      if (!ticket) return next();
      sendPage(response, {
        title: ticket.title,
        content: `<h1>${escapeHtml(ticket.title)}</h1><p>${escapeHtml(ticket.body)}</p>
<small>A ticket of the played ${name}, assigned to ${PERSON.name}.</small>`,
      });
    },
  );

  return {
    id,
    name,
    path,
    url: `${backend.url()}${path}`,
    now: backend.now,
    tickets,
    grants: createGrants(backend, id),
    routes,
    /** The authorizations that the person has allowed, by code. Delete the code once it is exchanged for tokens. */
    codes,

    askConsent(response: Response, authorization: Authorization): void {
      if (new URL(authorization.redirectUri).hostname !== '127.0.0.1')
        throw new Refusal(400, 'Not a loopback address');
      const requestId = newSecret();
      waitingForConsent.set(requestId, authorization);
      sendPage(response, {
        title: `Connect ${name}`,
        content: `<h1>Connect ${name}</h1>
<p>This page stands for ${name}'s own. The local backend plays it, with a few made-up tickets.</p>
<form class="card" method="post" action="${path}/consent"><input type="hidden" name="request" value="${requestId}">
<p>Workmosaic would like to read the tickets that are assigned to ${PERSON.name}.</p>
<button class="primary" name="decision" value="allow">Allow</button>
<button name="decision" value="deny">Deny</button></form>`,
      });
    },
  };
}
