export interface RefreshProps {
  /** Reads the teams again, and completes when they are shown. */
  onRefresh: () => Promise<unknown>;
}
