const BACKGROUND_FLAGS = ['--background', '--headless', '--agent'];
const MCP_SERVER_BUNDLE = /workmosaic-mcp\.[cm]?js$/;

/** Opened by the system at login or by the login agent, not by a person. */
export function isBackgroundLaunch(argv: readonly string[], openedAtLogin: boolean): boolean {
  return openedAtLogin || argv.some((argument) => BACKGROUND_FLAGS.includes(argument));
}

/** What a person's launch in place of this one would be given. */
export function foregroundArguments(argv: readonly string[]): string[] {
  return argv.slice(1).filter((argument) => !BACKGROUND_FLAGS.includes(argument));
}

/**
 * An assistant set up by an earlier version starts this program with the server bundle as its argument. Such a
 * launch must not start the program, nor bring a running one to the front each time the assistant starts.
 */
export function isStaleMcpLaunch(argv: readonly string[]): boolean {
  return argv.some((argument) => MCP_SERVER_BUNDLE.test(argument));
}
