/** The connection works again only after the person has signed in anew. */
export class ReconnectRequired extends Error {
  override readonly name = 'ReconnectRequired';
  readonly code: string;

  constructor(code = 'reconnect_required') {
    super(code);
    this.code = code;
  }
}

export function needsReconnect(error: unknown): boolean {
  return error instanceof Error && error.name === 'ReconnectRequired';
}

/** A failure that the person is told about: the pages word it by its code. */
export function codeError(code: string): Error & { code: string } {
  return Object.assign(new Error(code), { code });
}
