import { isWebAddress } from '../isWebAddress.ts';
import { webAddressIn } from '../webAddressIn.ts';
import { withoutWww } from '../withoutWww.ts';

/** A lower-case host with at least one dot and a last label of two to six letters; no port. */
export const WEBSITE_HOST_PATTERN = /^[a-z0-9]([a-z0-9-]*\.)+[a-z]{2,6}$/;

const withoutScheme = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '');

/** Looked for once in each row of dots: from every dot of a long one, it would take seconds. */
const LAST_DOTS = /(?<!\.)\.+$/;

const beforeQuery = (text: string) => text.split(/[?#]/, 1)[0];

/** The part of a text where a website's host would stand, whether or not it is a host. */
export function websiteHostPart(text: string): string {
  return beforeQuery(withoutScheme(text)).split('/', 1)[0].replace(LAST_DOTS, '');
}

/**
 * The website rule of a typed or pasted text: a host, or host/path, in lower case and without scheme, "www.",
 * query or fragment. Null when the text names no website, which makes it the name of an application.
 */
export function normalizeBlockPattern(text: string): string | null {
  const [hostText, ...segments] = beforeQuery(withoutWww(withoutScheme(text))).split('/');
  const host = hostText.replace(LAST_DOTS, '');
  if (!WEBSITE_HOST_PATTERN.test(host)) return null;
  return [host, ...segments.filter((segment) => segment !== '')].join('/');
}

/** One label or several, in any alphabet, or an address in numbers. */
const ANY_HOST = /^(?:[\p{L}\p{M}\p{N}_-]+(?:\.[\p{L}\p{M}\p{N}_-]+)*|\[[\da-f:.]+\])(?::\d+)?$/u;

/**
 * The site that a typed or pasted text names to be kept out of tracking, with its port where it has one. Unlike what is
 * to be blocked it can't be taken for an application, so any host will do. A single word is one only if it is written
 * like an address: "slack" would exclude nothing.
 */
export function excludedSiteOf(text: string): string | null {
  const address = webAddressIn(text.trim()) ?? text;
  const host = withoutWww(
    websiteHostPart(address)
      .replace(/^.*@|^\*\./, '')
      .replace(/\.(?=$|:)/, ''),
  );
  const isAddress = /[.:]/.test(host) || host === 'localhost' || address.includes('/');
  return isAddress && ANY_HOST.test(host) && URL.canParse(`http://${host}`) ? host : null;
}

/** The rule of `isWebAddress` under the name by which screens and the extensions' store links know it. */
export const isHttpUrl = isWebAddress;
