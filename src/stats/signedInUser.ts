/** The account as far as the readers of stores need it. */
export interface Account {
  /** Renews the session when it has to; false when there is none that works. */
  ensureValidToken(): Promise<boolean>;
  getSession(): { user?: SignedInUser | null } | null;
  /** Whether the backend has ended the session. */
  isSessionDead?(): boolean;
}

export interface SignedInUser {
  id: string;
  user_metadata?: { full_name?: string };
}

export function signedInUser(account: Pick<Account, 'getSession'> | null | undefined): SignedInUser | null {
  const user = account?.getSession()?.user;
  return user?.id ? user : null;
}

/**
 * Whether the rows on this device are open to whoever is signed in. They need no backend: hours without a network
 * close nothing, only the end of the session does.
 */
export async function mayUseOwnRows(
  account:
    | (Pick<Account, 'ensureValidToken' | 'isSessionDead'> & { getSession(): unknown })
    | null
    | undefined,
): Promise<boolean> {
  if (!account) return false;
  if (account.getSession() && account.isSessionDead?.() === false) return true;
  return account.ensureValidToken();
}
