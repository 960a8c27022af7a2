/** The first name, else the part of the address before the "@". */
export function accountDisplayName(
  fullName: string | null | undefined,
  email?: string | null,
  whenUnknown = 'You',
): string {
  return fullName?.trim().split(/\s+/)[0] || email?.split('@', 1)[0] || whenUnknown;
}
