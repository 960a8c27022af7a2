import { useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import type { BlockSpan } from '../surfaces/index.ts';
import type { TimelineBlock } from './timelineBlocks.ts';

export interface BlockSpans {
  spans: BlockSpan[];
  loading: boolean;
  error: string | null;
}

const NONE: BlockSpans = { spans: [], loading: false, error: null };

/** The spans in a block's window; read again when a live block grows. */
export function useBlockSpans(block: TimelineBlock | null | undefined, enabled: boolean): BlockSpans {
  const [state, setState] = useState(NONE);
  const isRead = enabled && !!block && !block.is_user;
  const { key, start_ms: from, end_ms: to } = block ?? {};
  const userId = block?.events[0]?.user_id;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another block may have the same window
  useEffect(() => {
    if (!isRead) {
      setState(NONE);
      return;
    }
    let isCurrent = true;
    const show = (next: Partial<BlockSpans>) => isCurrent && setState({ ...NONE, ...next });
    show({ loading: true });
    readSpans({ from, to, userId }).then(
      (spans) => show({ spans }),
      (error) => show({ error: error?.message || 'failed' }),
    );
    return () => {
      isCurrent = false;
    };
  }, [isRead, key, from, to, userId]);
  return state;
}

async function readSpans(window: { from?: number; to?: number; userId?: string }): Promise<BlockSpan[]> {
  const answer = await desktopApi()?.spans.getForBlock(window);
  return answer?.spans ?? [];
}
