const REASONS: Readonly<Record<string, string>> = {
  'Not authenticated': 'not_authenticated',
  'No user ID': 'no_user_id',
  'No supabase client': 'no_supabase_client',
  sqlite_unavailable: 'sqlite_unavailable',
};

/** A writer's error text as a code for the error log, which never carries raw messages. */
export function writeFailureReason(error: string | null | undefined, fallback = 'rpc_error'): string {
  return (error && Object.hasOwn(REASONS, error) && REASONS[error]) || fallback;
}
