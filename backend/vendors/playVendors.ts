import {
  type McpTicketSource,
  PLAYED_VENDORS_PATH,
  TICKET_SOURCES,
  type TicketSource,
} from '@workmosaic/shared';
import express, { type RequestHandler, Router } from 'express';
import { z } from 'zod';
import { type Backend, checked } from '../backend.ts';
import { NAVIGATION, sendPage } from '../page.ts';
import { playCodeHost } from './codeHost.ts';
import { type AddTools, playMcpVendor } from './mcpVendor.ts';
import { createPlayedVendor, type PlayedVendor } from './playedVendor.ts';
import { attioTools, jiraTools, linearTools } from './vendorTools.ts';

const TOOLS: Record<McpTicketSource, AddTools> = { linear: linearTools, jira: jiraTools, attio: attioTools };

/** The ways in which a played vendor can answer all requests. One is chosen on the page of ticket sources. */
const CONDITIONS = {
  working: (_request, _response, next) => next(),
  down: (_request, response) => void response.status(503).send('Service unavailable'),
  slow: () => undefined,
  'rate-limited': (_request, response) =>
    void response.status(429).set('Retry-After', '60').json({ message: 'Too many requests' }),
  nonsense: (_request, response) => void response.send('<h1>Welcome to the guest network</h1>'),
} satisfies Record<string, RequestHandler>;

type Condition = keyof typeof CONDITIONS;
const CONDITION_NAMES = Object.keys(CONDITIONS) as Condition[];

const Change = z.object({
  vendor: z.enum(TICKET_SOURCES),
  change: z.enum(['expire', 'revoke', ...CONDITION_NAMES]),
});
export type VendorChange = z.infer<typeof Change>['change'];

/** The played ticket sources, and the page on which a developer ends their sign-ins and lets them fail. */
export function playVendors(backend: Backend): Router {
  const root = Router();
  const conditions = new Map<TicketSource, Condition>();
  const conditionOf = ({ id }: PlayedVendor) => conditions.get(id) ?? 'working';

  const vendors = TICKET_SOURCES.map((id) => {
    const vendor = createPlayedVendor(backend, id);
    root.use(vendor.path, (...call) => CONDITIONS[conditionOf(vendor)](...call), vendor.routes);
    if (id === 'github') playCodeHost(vendor);
    else playMcpVendor(backend, root, vendor, TOOLS[id]);
    return vendor;
  });

  root.get(PLAYED_VENDORS_PATH, (request, response) => {
    if (request.accepts('html', 'json') === 'json') {
      return void response.json(Object.fromEntries(vendors.map(({ id, grants }) => [id, grants.count()])));
    }
    sendPage(response, {
      title: 'Ticket sources',
      content: `${NAVIGATION}<h1>Ticket sources</h1>
<p>The local backend plays these. Connect them in Workmosaic's settings, under Integrations, and see here what it does when one of them fails.</p>
${vendors.map((vendor) => vendorCard(vendor, conditionOf(vendor))).join('')}`,
    });
  });

  root.post(PLAYED_VENDORS_PATH, express.urlencoded(), (request, response) => {
    const { vendor, change } = checked(Change, request.body);
    const { grants } = vendors[TICKET_SOURCES.indexOf(vendor)];
    if (change === 'expire') grants.expireAll();
    else if (change === 'revoke') grants.revokeAll();
    else conditions.set(vendor, change);
    response.redirect(303, PLAYED_VENDORS_PATH);
  });

  return root;
}

function vendorCard({ id, name, tickets, grants }: PlayedVendor, current: Condition): string {
  const conditionButton = (condition: Condition) =>
    `<button name="change" value="${condition}" aria-pressed="${condition === current}"
${condition === current ? 'class="primary"' : ''}>${condition[0].toUpperCase()}${condition.slice(1)}</button>`;
  return `<form class="card" method="post" aria-label="${name}"><input type="hidden" name="vendor" value="${id}">
<p><strong>${name}</strong> · ${tickets.length} tickets · sign-ins: ${grants.count()}</p>
<p>${CONDITION_NAMES.map(conditionButton).join(' ')}</p>
<button name="change" value="expire">Let access tokens expire</button>
<button name="change" value="revoke">Revoke every sign-in</button></form>`;
}
