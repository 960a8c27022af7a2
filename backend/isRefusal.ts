/** Whether the system or the disk refused something, such as room. Any other failure is a fault of the program. */
export function isRefusal({ syscall = '', code = '' }: NodeJS.ErrnoException): boolean {
  // Another program that is missing, such as Git, says nothing about the folder.
  const isSystems = syscall !== '' && !syscall.startsWith('spawn');
  return isSystems || /^SQLITE_(CANTOPEN|READONLY|IOERR|FULL)/.test(code);
}
