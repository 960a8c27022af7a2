import { useRef, useState } from 'react';
import type { BundleBlock, SharePreview } from '../../bridge/channels/teams.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, cx, Dialog } from '../kit/index.ts';
import { appDisplayName, surfaceLabel } from '../surfaces/index.ts';
import {
  activeTimeLabel,
  captureTeamsAction,
  ErrorLine,
  weekdayChipClass,
  withReason,
} from '../teams/index.ts';
import { formatDateKeyShort, formatTimeInZone } from '../time/index.ts';
import { useToday } from '../timeline/index.ts';
import { useRequest } from '../useRequest.ts';
import { Disclosure } from './cards.tsx';

const NEVER_SHARED = 'Before joining - never shared';

/** The last days as this computer sends them to a team, with the raw data. */
export function SharePreviewDialog({ teamId, onClose }: { teamId: string; onClose: () => void }) {
  const [localDate, setLocalDate] = useState<string>();
  const [showsData, setShowsData] = useState(false);
  const dates = useRef<SharePreview['dates']>(undefined);
  const read = async () => {
    const reply = await desktopApi()?.teams.getPreview({ teamId, localDate });
    if (!dates.current) captureTeamsAction('preview_opened', reply?.success === true);
    if (reply?.success) dates.current = reply.dates.toReversed();
    return reply;
  };
  const { answer, loading } = useRequest(localDate ?? 'today', read, { refreshKey: useToday() });
  const preview = answer?.success ? answer : undefined;

  return (
    <Dialog
      open
      width="reading"
      title="What your team owner sees"
      onClose={onClose}
      footer={<Button onClick={onClose}>Done</Button>}
      bare
      hideTitle={false}
    >
      <div className="flex min-h-10 shrink-0 flex-wrap gap-1.5 px-6 pb-3">
        {dates.current?.map(({ date, shared }, index, all) => {
          const isShown = date === (localDate ?? preview?.date);
          return (
            <button
              key={date}
              type="button"
              aria-pressed={isShown}
              title={shared ? undefined : NEVER_SHARED}
              onClick={() => setLocalDate(date)}
              className={cx(weekdayChipClass(isShown), !shared && 'font-normal line-through')}
            >
              {index === all.length - 1 ? 'Today' : formatDateKeyShort(date)}
            </button>
          );
        })}
      </div>
      <section
        aria-label="The shared day"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to reach what scrolls
        tabIndex={0}
        className="flex h-100 min-h-0 flex-col gap-2 overflow-y-auto px-6 pb-4 -outline-offset-2 *:shrink-0"
      >
        {loading && <p className="text-soft">Loading...</p>}
        {!loading && !preview && (
          <ErrorLine>
            {withReason("Can't load the preview right now.")(answer?.success ? undefined : answer?.error)}
          </ErrorLine>
        )}
        {preview && <p className="text-soft empty:hidden">{noticeOf(preview)}</p>}
        {preview?.shared && (
          <>
            {preview.bundle.blocks.map((block) => (
              <SharedBlock key={block.id} block={block} tz={preview.bundle.tz} />
            ))}
            <Disclosure
              label="The exact data that gets sent"
              isOpen={showsData}
              onToggle={() => setShowsData(!showsData)}
            />
            {showsData && (
              <pre
                // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to reach what scrolls
                tabIndex={0}
                className="selectable max-h-64 overflow-auto rounded-control border border-line bg-ground p-3 font-mono text-11"
              >
                {JSON.stringify(preview.bundle, null, 2)}
              </pre>
            )}
          </>
        )}
      </section>
    </Dialog>
  );
}

function noticeOf(preview: SharePreview): string | null {
  if (!preview.shared) return `${NEVER_SHARED}. Days from before you join are never sent to the team owner.`;
  if (preview.holdsBack) {
    return "Your latest work isn't here yet. It is shared after a break of ten minutes, or after a later one if something before it has no name yet.";
  }
  if (preview.belowFloor) {
    return 'Under 30 tracked minutes. Only finished work is shared for this day. The team owner can see that your app checked in.';
  }
  return preview.bundle.blocks.length === 0 ? 'Nothing tracked this day.' : null;
}

function SharedBlock({ block, tz }: { block: BundleBlock; tz: string }) {
  const places = (block.activity ?? []).map(
    ({ title, url, app = '' }) => `${title || url || appDisplayName(app)}${url ? ` (${url})` : ''}`,
  );
  return (
    <div className="rounded-control border border-line px-3 py-2 text-12 text-soft [overflow-wrap:anywhere]">
      <div className="flex items-baseline justify-between gap-3">
        <span className="font-medium text-13 text-text">{block.title}</span>
        <span className="tabular shrink-0">
          {formatTimeInZone(block.start_ms, tz)} - {formatTimeInZone(block.end_ms, tz)} ·{' '}
          {activeTimeLabel(block)}
        </span>
      </div>
      {block.description && <p>{block.description}</p>}
      {block.surfaces.length > 0 && <p>{block.surfaces.map(surfaceLabel).join(' · ')}</p>}
      {[...new Set(places)].map((place) => (
        <p key={place} title={place} className="truncate text-faint">
          {place}
        </p>
      ))}
    </div>
  );
}
