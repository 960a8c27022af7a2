/** What to do next, where the backend's words only say that it refuses. */
const NEXT_STEPS: readonly (readonly [words: string, text: string])[] = [
  [
    'Invalid login credentials',
    'No account has this email and password. Check both, or sign up if you are new here.',
  ],
  [
    'Email not confirmed',
    'Your email is not confirmed yet. Open the link in the mail that we sent you, then sign in.',
  ],
  ['Unable to validate email address', 'That is no email address. Write it like you@example.com.'],
];

/** A refusal to sign somebody in or up, as the person reads it. */
export const refusalText = (words: string | undefined): string | undefined =>
  NEXT_STEPS.find(([start]) => words?.startsWith(start))?.[1] ?? words;
