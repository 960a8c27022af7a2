import { isWebAddress } from '../isWebAddress.ts';
import { withoutWww } from '../withoutWww.ts';

/** A lower-case host with at least one dot and a last label of two to six letters; no port. */
export const WEBSITE_HOST_PATTERN = /^[a-z0-9]([a-z0-9-]*\.)+[a-z]{2,6}$/;

const withoutScheme = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '');

const beforeQuery = (text: string) => text.split(/[?#]/, 1)[0];

/** The part of a text where a website's host would stand, whether or not it is a host. */
export function websiteHostPart(text: string): string {
  return beforeQuery(withoutScheme(text)).split('/', 1)[0];
}

/**
 * The website rule of a typed or pasted text: a host, or host/path, in lower case and without scheme, "www.",
 * query or fragment. Null when the text names no website, which makes it the name of an application.
 */
export function normalizeBlockPattern(text: string): string | null {
  const [hostText, ...segments] = beforeQuery(withoutWww(withoutScheme(text))).split('/');
  const host = hostText.replace(/\.+$/, '');
  if (!WEBSITE_HOST_PATTERN.test(host)) return null;
  return [host, ...segments.filter((segment) => segment !== '')].join('/');
}

/** The rule of `isWebAddress` under the name by which screens and the extensions' store links know it. */
export const isHttpUrl = isWebAddress;
