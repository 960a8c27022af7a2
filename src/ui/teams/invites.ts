import { messagesOf, SIGNED_OUT_MESSAGE } from './messages.ts';

export const INVITE_ERROR_MESSAGES = messagesOf({
  not_team_editor: 'Only the team owner or a manager can invite.',
  too_many: 'Paste at most 500 addresses at a time.',
  no_valid_token: SIGNED_OUT_MESSAGE,
});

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
