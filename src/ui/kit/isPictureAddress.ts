/**
 * Whether an address that somebody else gave as their picture may be loaded. One of a shared folder would have Windows
 * offer the person's password to its computer.
 */
export const isPictureAddress = (url: string | null | undefined): url is string =>
  /^(?:https?:\/\/|data:)/i.test(url ?? '');
