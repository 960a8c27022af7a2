import { TICKET_SOURCES, type TicketSource } from '@workmosaic/shared';
import attio from './icons/attio.svg';
import github from './icons/github.svg';
import jira from './icons/jira.svg';
import linear from './icons/linear.svg';

export interface ListedSource {
  /** The source by which it is connected. */
  id: TicketSource;
  name: string;
  description: string;
  icon: string;
  /** Shown while the sign-in in the browser is under way. */
  waiting?: string;
}

const BY_SOURCE: Record<TicketSource, Omit<ListedSource, 'id'>> = {
  jira: {
    name: 'Jira',
    description: 'Links your work to the tickets assigned to you. Nothing is written to Jira.',
    icon: jira,
  },
  linear: {
    name: 'Linear',
    description: 'Links your work to the issues assigned to you. Nothing is written to Linear.',
    icon: linear,
  },
  github: {
    name: 'GitHub',
    description:
      'Links your work to the GitHub issues assigned to you. Read-only: it cannot change anything on GitHub.',
    icon: github,
    waiting:
      'GitHub will ask you to authorize the Workmosaic app. It can only read issues, in repositories your organization chose.',
  },
  attio: {
    name: 'Attio',
    description: 'Links your work to the tasks assigned to you. Nothing is written to Attio.',
    icon: attio,
  },
};

/** The ticket sources, as people are offered them. */
export const INTEGRATIONS: readonly ListedSource[] = TICKET_SOURCES.map((id) => ({ id, ...BY_SOURCE[id] }));

/** Why a source could not be connected, by error code. */
export const INTEGRATION_ERRORS: Readonly<Partial<Record<string, string>>> = {
  oauth_abandoned: 'The browser sign-in timed out. Try again.',
  oauth_access_denied: 'Access was declined in the browser.',
  oauth_closed: 'The sign-in was interrupted. Try again.',
  no_workspace: 'That account has no site Workmosaic can read.',
  no_user: 'Sign in to Workmosaic first.',
  bad_verification_code: 'The GitHub sign-in expired. Try again.',
  unverified_user_email: 'GitHub needs a verified email on your account first.',
  github_unavailable: 'Could not reach GitHub to finish connecting. Try again in a minute.',
};
