import { desktopApi } from '../desktopApi.ts';
import type { BlockSpan } from '../surfaces/index.ts';
import { type Request, useRequest } from '../useRequest.ts';
import type { TimelineBlock } from './timelineBlocks.ts';

/** The spans in a block's window; read again when a live block grows. */
export function useBlockSpans(
  block: TimelineBlock | null | undefined,
  enabled: boolean,
): Request<BlockSpan[]> {
  const { key, start_ms: from = 0, end_ms: to = 0 } = block ?? {};
  const userId = block?.events[0]?.user_id;
  const isRead = enabled && !!block && !block.is_user;
  return useRequest(isRead ? key : null, () => readSpans({ from, to, userId }), {
    refreshKey: `${from} ${to}`,
  });
}

export async function readSpans(window: { from: number; to: number; userId?: string }): Promise<BlockSpan[]> {
  const answer = await desktopApi()?.spans.getForBlock(window);
  return answer?.spans ?? [];
}
