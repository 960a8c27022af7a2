import { LOOPBACK_HOSTS } from '@workmosaic/shared';

/** Opens web addresses only. The address comes from a vendor's server, and other schemes could start a program. */
export async function openSignInPage(
  openExternal: (url: string) => Promise<void>,
  address: string,
): Promise<void> {
  const { protocol, hostname, href } = new URL(address);
  const isSafe = protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname));
  if (!isSafe) throw new Error('unsafe_address');
  await openExternal(href);
}
