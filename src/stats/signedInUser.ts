/** The account as far as the readers of stores need it. */
export interface Account {
  /** Renews the session when it has to; false when there is none that works. */
  ensureValidToken(): Promise<boolean>;
  getSession(): { user?: SignedInUser | null } | null;
}

export interface SignedInUser {
  id: string;
  user_metadata?: { full_name?: string };
}

export function signedInUser(account: Pick<Account, 'getSession'> | null | undefined): SignedInUser | null {
  const user = account?.getSession()?.user;
  return user?.id ? user : null;
}
