import type { InviteResult } from '../../bridge/channels/teams.ts';
import { messagesOf, teamErrorMessage } from './messages.ts';

export const INVITE_ERROR_MESSAGES = messagesOf({
  not_team_editor: 'Only the team owner or a manager can invite.',
  too_many: 'Paste at most 500 addresses at a time.',
});

export const inviteErrorMessage = (code?: string): string =>
  code ? (INVITE_ERROR_MESSAGES.get(code) ?? teamErrorMessage(code)) : 'Something went wrong.';

const SUMMARY_WORDS: Record<InviteResult['status'], string> = {
  invited: 'invited',
  already_member: 'already on the team',
  already_invited: 'already invited',
  bad_email: 'invalid',
  own_email: 'your own address',
};

/** 2 invited · 1 already invited */
export function inviteResultSummary(results: readonly InviteResult[]): string {
  return Object.entries(SUMMARY_WORDS)
    .flatMap(([status, words]) => {
      const count = results.filter((result) => result.status === status).length;
      return count > 0 ? `${count} ${words}` : [];
    })
    .join(' · ');
}

/** The addresses in a pasted list, each once, without the names and signs around them. */
export function extractEmails(text: string): string[] {
  const addresses = text
    .toLowerCase()
    .split(/[\s<>,;"']+/)
    .filter((word) => {
      const at = word.indexOf('@', 1);
      return at !== -1 && at < word.length - 1;
    });
  return [...new Set(addresses)];
}
