const UNCONFIRMED = 'Email not confirmed';

/** Instructions in place of the backend's bare refusals. */
const NEXT_STEPS: readonly (readonly [words: string, text: string])[] = [
  [
    'Invalid login credentials',
    'No account has this email and password. Check both, or sign up if you are new here.',
  ],
  [
    UNCONFIRMED,
    'Your email is not confirmed yet. Type the code of the mail that we sent you, or open its link.',
  ],
  [
    'Token has expired',
    'This code is wrong or too old. Type the one of the newest mail, or send yourself a new one.',
  ],
  ['email rate limit exceeded', 'Too many mails were sent in a short time. Try again in an hour.'],
  ['Unable to validate email address', 'That is no email address. Write it like you@example.com.'],
];

/** A refusal to sign somebody in or up, as the person reads it. */
export const refusalText = (words: string | undefined): string | undefined =>
  NEXT_STEPS.find(([start]) => words?.startsWith(start))?.[1] ?? words;

/** Whether the account still waits for the code or the link that was mailed. */
export const isUnconfirmed = (words: string | undefined): boolean => words?.startsWith(UNCONFIRMED) === true;
