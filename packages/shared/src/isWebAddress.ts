/** Only web addresses are handed to the system: any other scheme could start a program. */
export function isWebAddress(url: unknown): url is string {
  return typeof url === 'string' && URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);
}
