/** A sentence for each error code that people can do something about. */
type Messages = ReadonlyMap<string, string>;

export const messagesOf = (messages: Record<string, string>): Messages => new Map(Object.entries(messages));

export const genericErrorMessage = (code: string | null | undefined): string =>
  `Something went wrong. (${code || 'unknown'})`;

export const SIGNED_OUT_MESSAGE = "You're signed out. Sign in and try again.";

export const KEYCHAIN_UNAVAILABLE_MESSAGE =
  "Workmosaic can't reach the system keychain, which stores the team key. Restart your Mac and try again.";

export const TEAM_ERROR_MESSAGES = messagesOf({
  bad_email: 'Enter a valid email address.',
  own_email: "That's your own email.",
  already_invited: 'That email is already invited.',
  key_changed: 'Their app set up a new key. Check the new code, then confirm.',
  team_key_changed: 'The team key changed. Try again.',
  not_accepted: 'That invite changed. Check it again.',
  team_key_unavailable: "This computer doesn't have the team key. Replace the key first, under Advanced.",
  manager_not_found: 'That manager was already removed.',
  owns_team: "You own a team, so you can't manage one.",
  manages_team: "You manage a team, so you can't own one.",
  invite_not_found: 'This invite is no longer available.',
  email_unverified: 'They need to verify their email address first.',
  not_a_member: "They're no longer on the team.",
  keychain_unavailable: KEYCHAIN_UNAVAILABLE_MESSAGE,
  no_valid_token: SIGNED_OUT_MESSAGE,
});

export const teamErrorMessage = (code: string | null | undefined): string =>
  TEAM_ERROR_MESSAGES.get(code ?? '') ?? genericErrorMessage(code);

export const LEAVE_TEAM_NOTICE =
  "If you leave, sharing stops. Data already on the team owner's computer stays there. Removing it is between you and the team owner.";

/** What the provider says of a failing key. */
export const AI_KEY_ERRORS = messagesOf({
  key_rejected: 'The key was rejected.',
  model_forbidden: 'The key cannot use this model.',
  not_found: 'Model or deployment not found.',
  out_of_credit: 'The account is out of credit.',
  rate_limited: 'The key hit its rate limit.',
});

export const aiKeyErrorMessage = (code: string | null | undefined): string =>
  AI_KEY_ERRORS.get(code ?? '') ?? 'The provider refused the request.';

/** How a key did with one of the models. */
export interface AiKeyTestResult {
  /** A model's id, which may name its provider first. */
  model: string;
  ok: boolean;
  code?: string | null;
}

/** One line for each model that the key can't use. */
export const aiKeyTestFailures = (results: readonly AiKeyTestResult[]): string[] =>
  results
    .filter(({ ok }) => !ok)
    .map(({ model, code }) => `${model.replace(/^openai\//, '')}: ${aiKeyErrorMessage(code)}`);

/** A key that can be saved, once trimmed. */
export const AI_KEY_PATTERN = /^\S{20,512}$/;

export const AI_KEY_NOTICE =
  "Every AI request for the teams you own will use this key. If the key stops working, requests run on Workmosaic's account until it works again, and this page tells you. Requests pass through Workmosaic's servers and Vercel's AI Gateway in memory only. Set a spending limit on this key with your provider.";

export const AI_PROVIDER_LABELS = messagesOf({ openai: 'OpenAI' });

/** For the members of a team whose owner pays for the AI. */
export function aiProviderNotice(ownerName: string, provider: string): string {
  const account = AI_PROVIDER_LABELS.get(provider) ?? provider;
  return `AI processing of your activity runs on ${ownerName}'s ${account} account. If that account's key stops working, requests run on Workmosaic's account until it is fixed.`;
}

export const ORGANIZATION_NAME_MAX = 80;
export const TEAM_CONTEXT_MAX_CHARS = 2000;
