import { withoutWww } from '@workmosaic/shared';

const GMAIL_HOST = 'mail.google.com';

/** An identity's host without "www.": empty for an application or a bare tab, null for what is no address. */
export function hostOf(surfaceIdentity: string | null | undefined): string | null {
  return surfaceIdentity && URL.canParse(surfaceIdentity)
    ? withoutWww(new URL(surfaceIdentity).hostname)
    : null;
}

/** The test whether an identity is a page of Gmail, for many rows on few pages. */
export function gmailMatcher(): (surfaceIdentity: string | null) => boolean {
  const answers = new Map<string | null, boolean>();
  return (identity) => {
    let answer = answers.get(identity);
    if (answer === undefined) {
      answer = hostOf(identity) === GMAIL_HOST;
      answers.set(identity, answer);
    }
    return answer;
  };
}
