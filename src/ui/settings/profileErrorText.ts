const FULL = 'Your profile is full. Remove an entry in Settings > Personalization first.';
const KNOWN = 'Your profile already says this.';

const TEXTS: ReadonlyMap<string, string> = new Map([
  ['kind_full', FULL],
  ['over_budget', FULL],
  ['duplicate', KNOWN],
  ['near_duplicate', KNOWN],
  ['covered', KNOWN],
  ['text_length', 'Keep it under 180 characters.'],
  ['unknown_entry', 'That entry is no longer in your profile.'],
]);

/** The reason and remedy of a refused change of the learned profile. */
export const profileErrorText = (code: string | undefined): string =>
  TEXTS.get(code ?? '') ?? "Couldn't update your profile.";
