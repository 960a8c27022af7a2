/** What to call a person: the first name, else what stands before the "@" of the address. */
export function accountDisplayName(
  fullName: string | null | undefined,
  email?: string | null,
  whenUnknown = 'You',
): string {
  return fullName?.trim().split(/\s+/)[0] || email?.split('@', 1)[0] || whenUnknown;
}
