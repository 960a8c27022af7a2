/**
 * What went wrong, in a text: anything can be thrown. It goes by the `message`, not by the class, for the backend
 * client's errors are plain objects, and an error from another realm is no instance of this one's `Error`.
 */
export function messageOf(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' ? message : String(error);
}
