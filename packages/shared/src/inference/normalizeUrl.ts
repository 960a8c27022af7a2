const CLICK_IDS = new Set(
  `gclid gclsrc dclid gbraid wbraid fbclid msclkid yclid ttclid twclid li_fat_id igshid igsh mc_cid mc_eid
  _hsenc _hsmi mkt_tok rdt_cid sccid irclickid vero_id _openstat _ga _gl`.split(/\s+/),
);

/** Names that hold a secret in every compound: access_token, clientSecret, X-Amz-Signature, new_password. */
const SECRET_WORD = /token|signature|secret|passw(or)?d|credential|sess(ion)?id|jwt/;

/**
 * Names that are harmless in most compounds (country_code, sort_key) and secret alone or in these. Compared in lower
 * case and without separators.
 */
const SECRET_NAMES = new Set(
  `code authcode authorizationcode oauthcode accesscode verificationcode verifycode confirmationcode logincode
  securitycode resetcode activationcode invitecode devicecode usercode onetimecode passcode codeverifier
  key apikey accesskey accesskeyid authkey secretkey privatekey sharekey resourcekey sessionkey signingkey
  licensekey encryptionkey subscriptionkey
  sig session sessionstate sid sess pass pwd passphrase otp auth authorization`.split(/\s+/),
);

/**
 * The identity of a web page: two addresses with the same result are one page. Stored bindings are keyed by it and
 * it leaves the device, so it carries no login, no secret and no tracking member, and its rules can't change
 * once they are released.
 */
export function normalizeUrl(address: string): string {
  if (!URL.canParse(address)) return address.split(/[?#]/, 1)[0];
  const page = new URL(address);
  page.username = '';
  page.password = '';
  page.pathname = withoutEndSlashes(page.pathname.replace(/;[a-z]*sess(ion)?id=[^/;]*/gi, ''));
  const members = keepPageMembers(page.search.slice(1));
  // `search` drops one question mark at the start, which may belong to the first member: this one takes its place.
  page.search = members && `?${members}`;
  page.hash = normalizeRoute(page.hash);
  return page.href;
}

function withoutEndSlashes(path: string): string {
  let end = path.length;
  while (end > 1 && path[end - 1] === '/') end--;
  return path.slice(0, end);
}

/** Fragments name a place within the page, except where a page uses them as its routes. */
function normalizeRoute(fragment: string): string {
  if (!/^#[/!]/.test(fragment)) return '';
  const query = fragment.indexOf('?');
  if (query < 0) return fragment;
  const members = keepPageMembers(fragment.slice(query + 1));
  return fragment.slice(0, query) + (members && `?${members}`);
}

function keepPageMembers(query: string): string {
  return query
    .split('&')
    .map((member) => ({ member, name: decodeName(member.split('=', 1)[0]) }))
    .filter(({ member, name }) => member !== '' && !isTrackingMember(name) && !isSecretMember(name))
    .sort((a, b) => (a.name < b.name ? -1 : a.name > b.name ? 1 : 0))
    .map(({ member }) => member)
    .join('&');
}

function decodeName(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

function isTrackingMember(name: string): boolean {
  const lower = name.toLowerCase();
  return lower.startsWith('utm_') || CLICK_IDS.has(lower);
}

/** Whether a member of an address is named like a secret. */
function isSecretMember(name: string): boolean {
  const bare = name.toLowerCase().replace(/[^a-z0-9]/g, '');
  return SECRET_WORD.test(bare) || SECRET_NAMES.has(bare);
}
