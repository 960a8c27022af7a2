import { TITLE_MISS_STREAK } from '../../appText/titleMinerShape.ts';
import type { DriftResult, TitleShape } from './driftResult.ts';

/** For whoever reads a report: where the title of a conversation is looked for. */
const TITLE_MINER_EXPECTED: ReadonlyMap<string, string> = new Map([
  [
    'claude',
    'macOS and Windows: chat view, the web area whose title ends in " - Claude"; code view, the rename-session button after the "Primary pane"',
  ],
  [
    'chatgpt',
    'macOS and Windows: the button next to the "Chat actions" pop-up, before the "Share" of the header',
  ],
]);

/** How the reading of a chat application's conversation titles has gone. */
export interface TitleMinerRecord {
  key: string;
  version: string | null;
  walks_ok: number;
  titled: number;
  /** Walks in a row without a title. */
  streak: number;
  report: TitleShape | null;
}

export function titleMinerRow({
  key,
  version,
  walks_ok,
  titled,
  streak,
  report,
}: TitleMinerRecord): DriftResult {
  const agent = `${key}-app-title`;
  if (walks_ok === 0) return { agent, status: 'idle' };
  const expected = TITLE_MINER_EXPECTED.get(key);
  return {
    agent,
    ...(streak >= TITLE_MISS_STREAK
      ? { status: 'drift', reason: 'title_anchor_missing' }
      : { status: 'healthy' }),
    files: 0,
    prompts: titled,
    candidates: walks_ok,
    rejected_candidates: streak,
    versions: version ? { [version]: walks_ok } : {},
    ...(expected && { expected }),
    ...(report && { title_miner: report }),
    details: [],
  };
}
