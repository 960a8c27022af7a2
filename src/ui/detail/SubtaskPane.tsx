import { pluralize, TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import { ArrowLeft, ChevronLeft, ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { DoneIcon } from '../done/index.ts';
import { Button, IconButton } from '../kit/index.ts';
import { ColorDot, drawnColor, formatSeconds } from '../surfaces/index.ts';
import { formatLocalTime, formatTimeRange } from '../time/index.ts';
import type { BlockSubtask, RibbonSegment, SubtaskApp, TimelineBlock } from '../timeline/index.ts';
import { ActivityRow } from './ActivityRow.tsx';
import { FoldRow } from './FoldRow.tsx';
import { type FallbackBar, SpanRibbon } from './SpanRibbon.tsx';
import { TicketChip, type TicketLink } from './TicketChip.tsx';

const { GLANCE_SEC } = TASK_INFERENCE_CONFIG;
const MEDIA_MIN_SECONDS = 60;

interface SubtaskPaneProps {
  block: TimelineBlock;
  task: BlockSubtask;
  index: number;
  count: number;
  segments: readonly RibbonSegment[];
  fallbackBars: readonly FallbackBar[];
  hasSpans: boolean;
  loadingSpans: boolean;
  onBack: () => void;
  onNav: (taskIndex: number) => void;
  link?: TicketLink;
  onUnlink?: (groupKey: string) => void;
}

function Section({ title, detail, children }: { title: string; detail?: string; children: ReactNode }) {
  return (
    <section className="mt-5">
      <h3 className="mb-1 flex items-baseline gap-2 font-semibold">
        {title}
        {detail && <span className="tabular font-normal text-12 text-faint">{detail}</span>}
      </h3>
      {children}
    </section>
  );
}

const hasMedia = (seconds: number) => seconds >= MEDIA_MIN_SECONDS;

function metaLine(task: BlockSubtask): string {
  const parts = [
    `${formatSeconds(task.minutes * 60)} active`,
    `${Math.round(task.share * 100)}% of the block`,
    pluralize(task.stretches.length, 'stretch', 'stretches'),
  ];
  if (hasMedia(task.mediaSeconds)) parts.push(`${formatSeconds(task.mediaSeconds)} media`);
  return parts.join(' · ');
}

/** Everything that is known about one task of a block. */
export function SubtaskPane(props: SubtaskPaneProps) {
  const { block, task, index, count, hasSpans } = props;
  return (
    <div className="flex h-full flex-col">
      <div className="flex items-center gap-1 pr-9 pl-1">
        <Button
          look="quiet"
          size="small"
          icon={<ArrowLeft />}
          onClick={props.onBack}
          className="-ml-2 min-w-0 shrink!"
        >
          <span className="truncate">{block.title}</span>
        </Button>
        <span className="ml-auto" />
        <IconButton
          size="small"
          label="Previous task"
          icon={<ChevronLeft />}
          disabled={index === 0}
          onClick={() => props.onNav(index - 1)}
        />
        <span className="tabular shrink-0 text-12 text-soft">
          {index + 1} / {count}
        </span>
        <IconButton
          size="small"
          label="Next task"
          icon={<ChevronRight />}
          disabled={index === count - 1}
          onClick={() => props.onNav(index + 1)}
        />
      </div>
      {/* Begins under the dialog's close button, so that nothing scrolls behind it. */}
      <div className="mt-2 min-h-0 flex-1 overflow-y-auto px-1">
        <h2 className="flex items-center gap-2 font-semibold text-15">
          <ColorDot color={task.color} />
          <span className="selectable wrap-anywhere min-w-0">{task.title}</span>
          {props.link && <TicketChip link={props.link} onUnlink={props.onUnlink} />}
        </h2>
        <p className="tabular mt-1 mb-3 text-soft">{metaLine(task)}</p>
        <SpanRibbon
          segments={props.segments}
          fallbackBars={props.fallbackBars}
          startMs={block.start_ms}
          endMs={block.end_ms}
          loading={props.loadingSpans}
          focusTask={index}
          bands={task.stretches}
          bandColor={task.color}
        />
        <Section title="Apps and sites">
          {task.apps.length === 0 && (
            <p className="text-soft">
              {hasSpans
                ? 'No apps or sites were attributed to this task.'
                : "Activity detail wasn't recorded for this block. The stretches above come from the timeline rows."}
            </p>
          )}
          <AppRows apps={task.apps} />
        </Section>
        {task.done.length > 0 ? (
          <Section title="What got done">
            <ul>
              {task.done.map((item) => (
                <li key={`${item.atMs} ${item.title}`} className="flex items-center gap-2 py-1">
                  <DoneIcon kind={item.kind} />
                  <span className="selectable">{item.title}</span>
                  {item.kind === 'progress' && (
                    <span className="shrink-0 text-12 text-faint"> In progress</span>
                  )}
                  <time className="tabular ml-auto shrink-0 text-12 text-soft">
                    {formatLocalTime(item.atMs)}
                  </time>
                </li>
              ))}
            </ul>
          </Section>
        ) : (
          <Section title="What you were doing">
            {task.narrative.length === 0 && (
              <p className="text-soft">Nothing was recorded for this task yet.</p>
            )}
            <ul>
              {task.narrative.map(({ text, stretch }) => (
                <li key={text} className="flex gap-3 py-1">
                  <span className="tabular w-32 shrink-0 text-12 text-faint leading-5">
                    {stretch ? formatTimeRange(stretch.startMs, stretch.endMs) : 'Context'}
                  </span>
                  <span className="selectable">{text}</span>
                </li>
              ))}
            </ul>
          </Section>
        )}
        <PagesAndApps task={task} />
      </div>
    </div>
  );
}

function AppRows({ apps }: { apps: readonly SubtaskApp[] }) {
  const longestMs = Math.max(1, ...apps.map(({ extentMs }) => extentMs));
  return (
    <ul className="grid grid-cols-[minmax(0,1fr)_minmax(0,1fr)_auto] gap-x-3">
      {apps.map((app) => {
        const color = drawnColor(app.color);
        const solid = app.extentMs === 0 ? 1 : Math.min(1, (app.activeSeconds * 1000) / app.extentMs);
        return (
          <li key={app.key} className="col-span-3 grid h-8 grid-cols-subgrid items-center">
            <span className="flex min-w-0 items-center gap-2">
              <ColorDot color={app.color} />
              <span className="truncate">{app.label}</span>
              <span className="shrink-0 text-12 text-faint">{app.categoryLabel}</span>
            </span>
            <span
              aria-hidden
              className="h-1.5 overflow-hidden rounded-full"
              style={{
                width: `${Math.max(2, (app.extentMs / longestMs) * 100)}%`,
                background: `color-mix(in srgb, ${color} 24%, transparent)`,
              }}
            >
              <span className="block h-full" style={{ width: `${solid * 100}%`, background: color }} />
            </span>
            <span className="tabular text-right text-12 text-soft">
              {hasMedia(app.mediaSeconds) && (
                <span className="mr-2 text-faint">{formatSeconds(app.mediaSeconds)} media</span>
              )}
              {formatSeconds(app.activeSeconds)}
            </span>
          </li>
        );
      })}
    </ul>
  );
}

function PagesAndApps({ task: { activity } }: { task: BlockSubtask }) {
  const [unfolded, setUnfolded] = useState(false);
  if (activity.length === 0) return null;
  const glances = activity.filter(({ seconds }) => seconds < GLANCE_SEC);
  const folds = glances.length >= 2;
  const listed = folds ? activity.filter(({ seconds }) => seconds >= GLANCE_SEC) : activity;
  const rows = (items: typeof activity) =>
    items.map((item) => <ActivityRow key={`${item.url ?? item.app} ${item.title}`} item={item} />);
  return (
    <Section title="Pages and apps" detail={pluralize(activity.length, 'item')}>
      {rows(listed)}
      {folds && (
        <FoldRow
          label={`Brief visits · ${glances.length}`}
          figures={formatSeconds(glances.reduce((sum, { seconds }) => sum + seconds, 0))}
          open={unfolded}
          onToggle={() => setUnfolded((open) => !open)}
        />
      )}
      {folds && unfolded && rows(glances)}
    </Section>
  );
}
