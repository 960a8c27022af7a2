const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/** A vendor's server names the address, and the system would start a program for any other scheme than the web's. */
export async function openSignInPage(
  openExternal: (url: string) => Promise<void>,
  address: string,
): Promise<void> {
  const { protocol, hostname, href } = new URL(address);
  const isSafe = protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname));
  if (!isSafe) throw new Error('unsafe_address');
  await openExternal(href);
}
