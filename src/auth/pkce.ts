import { createHash, randomBytes } from 'node:crypto';

/** A fresh pair for one sign-in: only who holds the verifier can turn the provider's code into a session. */
export function createPkcePair(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url');
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}
