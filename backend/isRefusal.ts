/** Whether the system or the disk refused something, such as room. Any other failure is a fault of the program. */
export function isRefusal({ syscall, code = '' }: NodeJS.ErrnoException): boolean {
  return Boolean(syscall) || /^SQLITE_(CANTOPEN|READONLY|IOERR|FULL)/.test(code);
}
