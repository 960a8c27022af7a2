import { createHmac, timingSafeEqual } from 'node:crypto';
import type { Caller } from './backend.ts';

const HEADER = Buffer.from(JSON.stringify({ alg: 'HS256', typ: 'JWT' })).toString('base64url');

export interface AccessClaims {
  sub: string;
  email: string;
  session_id: string;
  iat: number;
  exp: number;
  user_metadata: Record<string, unknown>;
}

function signatureOf(content: string, secret: string): Buffer {
  return createHmac('sha256', secret).update(content).digest();
}

export function signAccessToken(claims: AccessClaims, secret: string): string {
  const payload = { aud: 'authenticated', role: 'authenticated', ...claims };
  const content = `${HEADER}.${Buffer.from(JSON.stringify(payload)).toString('base64url')}`;
  return `${content}.${signatureOf(content, secret).toString('base64url')}`;
}

/** The person that an access token was given to, or null when it is not ours, changed or expired. */
export function readAccessToken(token: string, secret: string, nowMs: number): Caller | null {
  const [header, payload, signature = ''] = token.split('.');
  const expected = signatureOf(`${header}.${payload}`, secret);
  const given = Buffer.from(signature, 'base64url');
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null;
  const claims = JSON.parse(Buffer.from(payload, 'base64url').toString()) as AccessClaims;
  if (claims.exp * 1000 <= nowMs) return null;
  return { id: claims.sub, email: claims.email, sessionId: claims.session_id };
}
