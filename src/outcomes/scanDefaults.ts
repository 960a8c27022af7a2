export const SCAN_DEFAULTS = Object.freeze({
  GIT_TIMEOUT_MS: 5000,
  /** The most commits that the push of a new branch can carry. */
  FIRST_PUSH_COMMIT_CAP: 200,
  /** A command line on Windows has room for some 700 commits' names. */
  REMOTE_HEADS_CAP: 500,
  /** Discovery included. */
  SCAN_BUDGET_MS: 60_000,
});
