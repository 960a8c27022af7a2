import { ONE_HOUR_MS, type TicketSource } from '@workmosaic/shared';

export const VENDOR_NAMES: Record<TicketSource, string> = {
  github: 'GitHub',
  linear: 'Linear',
  jira: 'Jira',
  attio: 'Attio',
};

/** Whoever signs in at a played vendor is this person. */
export const PERSON = { id: 'member-1', login: 'ada', name: 'Ada' };

export interface Ticket {
  /** Unique at its vendor. */
  number: number;
  /** Its repository, team or project. */
  project: string;
  title: string;
  body: string;
  state: 'todo' | 'started' | 'done';
  /** The time since the last change. It is fixed, so that the tickets always look recent. */
  ageHours: number;
}

type TicketFields = [
  project: string,
  number: number,
  state: Ticket['state'],
  ageHours: number,
  title: string,
  body?: string,
];

const TICKETS: Record<TicketSource, TicketFields[]> = {
  github: [
    [
      'acme/webapp',
      398,
      'started',
      3,
      'Rotate refresh tokens at sign-in',
      'A webapp session should consume its refresh token, and a replay should revoke the whole family.',
    ],
    ['acme/webapp', 405, 'todo', 50, 'Avatars are blurred on large screens'],
    ['acme/webapp', 371, 'done', 70, 'Footer links open twice', 'Seen in every browser.'],
    ['acme/status', 12, 'todo', 200, 'Publish an uptime history', 'Ninety days, one bar each.'],
  ],
  linear: [
    [
      'BIL',
      142,
      'started',
      5,
      'Invoices in three currencies',
      'Billing converts each invoice at the exchange rate of its day, with rounding and tax for each currency.',
    ],
    ['BIL', 151, 'todo', 30, 'Remind customers of overdue payments'],
    [
      'DES',
      58,
      'started',
      20,
      'Error states of the sign-in form',
      'Wrong password, locked account, no network.',
    ],
    ['BIL', 133, 'done', 96, 'Export receipts as a spreadsheet'],
  ],
  jira: [
    ['PLAN', 24, 'started', 8, 'Write the second-quarter plan', 'Goals, owners and dates.'],
    ['PLAN', 27, 'todo', 28, 'Infrastructure budget for the year', 'Servers, storage and monitoring.'],
    [
      'OPS',
      311,
      'started',
      2,
      'Postmortem of the slow sign-in',
      'What happened, why, and what keeps it from recurring.',
    ],
    ['OPS', 296, 'done', 120, 'Renew the certificates'],
    ['OPS', 288, 'todo', 170, 'Rota for the summer holidays'],
    ['PLAN', 19, 'todo', 190, 'Desks and monitors in the new office'],
    ['PLAN', 12, 'todo', 260, 'Translate the welcome guide into Spanish'],
  ],
  attio: [
    ['', 1, 'todo', 26, 'Customer call with Northwind'],
    ['', 2, 'todo', 75, 'Send Contoso the offer, terms and prices'],
    ['', 3, 'done', 140, 'Thank Fabrikam for the workshop'],
  ],
};

export function ticketsOf(vendor: TicketSource): Ticket[] {
  return TICKETS[vendor].map(([project, number, state, ageHours, title, body = '']) => ({
    project,
    number,
    state,
    ageHours,
    title,
    body,
  }));
}

export function changedAt({ ageHours }: Ticket, nowMs: number): string {
  return new Date(nowMs - ageHours * ONE_HOUR_MS).toISOString();
}

export function finishedAt(ticket: Ticket, nowMs: number): string | null {
  return ticket.state === 'done' ? changedAt(ticket, nowMs) : null;
}
