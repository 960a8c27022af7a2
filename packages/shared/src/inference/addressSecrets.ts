const CLICK_IDS = new Set(
  `gclid gclsrc dclid gbraid wbraid fbclid msclkid yclid ttclid twclid li_fat_id igshid igsh mc_cid mc_eid
  _hsenc _hsmi mkt_tok rdt_cid sccid irclickid vero_id _openstat _ga _gl
  authuser login_hint`.split(/\s+/),
);

/** Names that hold a secret in every compound: access_token, clientSecret, X-Amz-Signature, new_password. */
const SECRET_WORD = /token|signature|secret|passw(or)?d|credential|sess(ion)?id|jwt/;

/**
 * Names that are harmless in most compounds (country_code, sort_key) and secret alone or in these. Compared in lower
 * case and without separators.
 */
const SECRET_NAMES = new Set(
  `code authcode authorizationcode oauthcode accesscode verificationcode verifycode confirmationcode logincode
  securitycode resetcode activationcode invitecode invitationid devicecode usercode onetimecode passcode codeverifier
  key apikey accesskey accesskeyid authkey secretkey privatekey sharekey resourcekey sessionkey signingkey
  licensekey encryptionkey subscriptionkey rlkey roomkey sesskey tk
  sig session sessionstate sid sess pass pwd passphrase otp auth authorization`.split(/\s+/),
);

/** What somebody writes on the page itself, such as the words to translate. */
const WRITTEN_NAMES = new Set(['text', 'st', 'subject', 'su', 'body', 'message', 'comment']);

/** Whether a member of an address tells how the person came there, opens something, or holds what they write. */
export function isNoPlace(name: string): boolean {
  const lower = name.toLowerCase();
  const bare = lower.replace(/[^a-z0-9]/g, '');
  return (
    lower.startsWith('utm_') ||
    CLICK_IDS.has(lower) ||
    SECRET_WORD.test(bare) ||
    SECRET_NAMES.has(bare) ||
    WRITTEN_NAMES.has(lower)
  );
}

/** What stands before the "@" is never longer. In the ids of some chats, which look alike, it is. */
const MAIL_ADDRESS = /(?<![\w.+~%-])[\w.+~%-]{1,64}(?:@|%40)[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}(?![\w-])/gi;

export function withoutMailAddresses(text: string): string {
  return text.replace(MAIL_ADDRESS, '-');
}

const BEFORE_KEY = [
  /^(key|token|send|join|accept|register|auth|otp|sso|log-?in|sign-?(in|up))$/i,
  /(?<![a-z])(reset|verify|verification|invite|invitation|activate|activation)s?(?![a-z])/i,
  /(?<![a-z])(confirm|confirmation|recover|recovery|unlock|unsubscribe|magic|password)(?![a-z])/i,
  /(?<![a-z])(einladung|passwort|kennwort|bestaetigung|reinitialiser|restablecer|invitacion|invito)(?![a-z])/i,
];

/** Whether what follows in a path may open something: `reset-password/…`, `verifyEmail/…`, `KEY/…`. */
export function isBeforeKey(part: string): boolean {
  const apart = part.replace(/([a-z])(?=[A-Z])/g, '$1-');
  return BEFORE_KEY.some((words) => words.test(apart));
}
