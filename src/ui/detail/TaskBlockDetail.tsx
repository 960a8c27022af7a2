import { dayKeyInZone, isTimeZone } from '@workmosaic/shared';
import { Pencil, Trash2 } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { Button, cx, IconButton } from '../kit/index.ts';
import { formatSeconds } from '../surfaces/index.ts';
import { formatDayHeading, formatTimeInZone, formatTimeRange, joinTimes, noonOfDate } from '../time/index.ts';
import { type BlockSubtask, inferredEventIds, type TimelineBlock, userEventIds } from '../timeline/index.ts';
import { deleteRows, renameRows, renameStretch } from './corrections.ts';
import { MadeOfList } from './MadeOfList.tsx';
import { NameField } from './NameField.tsx';
import { SpanRibbon } from './SpanRibbon.tsx';
import { SubtaskPane } from './SubtaskPane.tsx';
import type { TicketLink } from './TicketChip.tsx';
import { type BlockContent, isMainTask, useBlockContent, useDetailEvents } from './useBlockDetail.ts';

const STRETCH_NAME_MAX = 80;
const TASK_NAME_MAX = 200;
const RENAMING_COMES_LATER =
  'You can rename it once it is final: after a break of ten minutes, or after a later one if something before it has no name yet.';

export interface TaskBlockDetailProps {
  block: TimelineBlock;
  readOnly?: boolean;
  /** Where the member is whose block is shown. */
  memberTz?: string;
  /** By the id of a timeline row. */
  linksByBlock?: ReadonlyMap<string, TicketLink>;
  onUnlink?: (groupKey: string) => Promise<{ success?: boolean } | undefined>;
  onRequestClose?: () => void;
}

/** The ticket of a task: the first that one of its rows is linked to. */
export function ticketForTask(
  block: TimelineBlock,
  title: string,
  links: TaskBlockDetailProps['linksByBlock'],
): TicketLink | undefined {
  if (!links?.size) return undefined;
  return block.events.map((row) => (row.title === title ? links.get(row.id) : undefined)).find(Boolean);
}

/** A block's time, tasks and places, and the corrections of them. */
export function TaskBlockDetail(props: TaskBlockDetailProps) {
  // The key makes another block start afresh: what was typed, opened or pointed at belongs to one block.
  return <BlockPanes key={props.block.key} {...props} />;
}

function BlockPanes(props: TaskBlockDetailProps) {
  const { block, readOnly = false } = props;
  const content = useBlockContent(block, !readOnly);
  const noteViewed = useDetailEvents(block, content);
  const [openPane, setOpenPane] = useState(0);
  const [focusTask, setFocusTask] = useState<number | null>(null);
  const pane = Math.min(openPane, content.subtasks.length);
  const overview = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState<number>();

  useLayoutEffect(() => {
    const element = overview.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setHeight(element.offsetHeight));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  // The pane that slides away can't keep the focus.
  const panes = useRef<HTMLDivElement>(null);
  const focusedPane = useRef(pane);
  useLayoutEffect(() => {
    if (focusedPane.current === pane) return;
    focusedPane.current = pane;
    (panes.current?.children[pane] as HTMLElement | undefined)?.focus({ preventScroll: true });
  }, [pane]);

  const open = (next: number) => {
    noteViewed(next);
    setFocusTask(null);
    setOpenPane(next);
  };
  const unlink = async (groupKey: string) => {
    const answer = await props.onUnlink?.(groupKey).catch(() => undefined);
    if (answer?.success) captureEvent('work_item_unlinked');
  };

  return (
    <div className="overflow-hidden transition-[height] duration-200 ease-calm" style={{ height }}>
      <div
        ref={panes}
        className="flex items-start transition-transform duration-200 ease-calm"
        style={{ transform: `translateX(${pane * -100}%)`, height }}
      >
        <div tabIndex={-1} className="w-full shrink-0 outline-none" inert={pane !== 0}>
          <div ref={overview} className="min-h-60 px-1 pb-1">
            <Overview
              {...props}
              content={content}
              focusTask={focusTask}
              onFocusTask={setFocusTask}
              onOpenTask={(index) => open(index + 1)}
            />
          </div>
        </div>
        {content.subtasks.map((task, index) => (
          <div
            key={task.title}
            tabIndex={-1}
            inert={pane !== index + 1}
            className={cx('h-full w-full shrink-0 outline-none', pane !== index + 1 && 'invisible')}
          >
            {pane === index + 1 && (
              <SubtaskPane
                block={block}
                task={task}
                index={index}
                count={content.subtasks.length}
                segments={content.segments}
                fallbackBars={content.fallbackBars}
                hasSpans={content.hasSpans}
                loadingSpans={content.loadingSpans}
                onBack={() => open(0)}
                onNav={(next) => open(next + 1)}
                link={ticketForTask(block, task.title, props.linksByBlock)}
                onUnlink={readOnly || !props.onUnlink ? undefined : unlink}
              />
            )}
          </div>
        ))}
      </div>
    </div>
  );
}

interface OverviewProps extends TaskBlockDetailProps {
  content: BlockContent;
  focusTask: number | null;
  onFocusTask: (index: number | null) => void;
  onOpenTask: (index: number) => void;
}

function Overview(props: OverviewProps) {
  const { block, content, focusTask, readOnly = false, memberTz } = props;
  const { kind, subtasks } = content;
  const focused = focusTask === null ? undefined : subtasks[focusTask];
  const theirTime = readOnly && memberTz ? timeInZone(block, memberTz) : undefined;
  return (
    <>
      <p className="tabular text-soft">{dayAndTimes(block)}</p>
      {theirTime && <p className="tabular text-12 text-faint">Their local time: {theirTime}</p>}
      <Heading block={block} subtasks={subtasks} readOnly={readOnly} />
      {kind !== 'user' && (
        <>
          <Figures block={block} content={content} />
          <div className="mt-5 mb-2 flex items-baseline justify-between gap-4">
            <h3 className="font-semibold">Across the block</h3>
            <span className="text-12 text-faint">{ribbonHint(content, readOnly)}</span>
          </div>
          <SpanRibbon
            segments={content.segments}
            fallbackBars={content.fallbackBars}
            startMs={block.start_ms}
            endMs={block.end_ms}
            loading={content.loadingSpans}
            focusTask={focusTask}
            bands={focused?.stretches}
            bandColor={focused?.color}
            showLegend
            {...(kind === 'tasks' && { onSelectTask: props.onOpenTask, onHoverTask: props.onFocusTask })}
          />
        </>
      )}
      {kind === 'tasks' && (
        <MadeOfList
          block={block}
          tasks={subtasks}
          canRename={!readOnly && Boolean(block.edit)}
          focusTask={focusTask}
          onFocusTask={props.onFocusTask}
          onOpenTask={props.onOpenTask}
          ticketOf={(title) => ticketForTask(block, title, props.linksByBlock)}
        />
      )}
      {kind === 'pool' && (
        <p className="mt-5 text-soft">
          This block arrived as one pooled stretch, so its tasks can't be separated. The ribbon above shows
          every app and site in the window.
        </p>
      )}
      {kind === 'user' && <UserBlockCard {...props} />}
    </>
  );
}

const dayAndTimes = ({ start_ms, end_ms }: TimelineBlock) =>
  `${formatDayHeading(new Date(start_ms))} · ${formatTimeRange(start_ms, end_ms)}`;

/** The same range on a member's clock; nothing where that is the same clock or an unknown one. */
function timeInZone({ start_ms, end_ms }: TimelineBlock, timeZone: string): string | undefined {
  if (timeZone === Intl.DateTimeFormat().resolvedOptions().timeZone || !isTimeZone(timeZone))
    return undefined;
  const day = formatDayHeading(noonOfDate(dayKeyInZone(start_ms, timeZone)));
  const [start, end] = [start_ms, end_ms].map((ms) => formatTimeInZone(ms, timeZone));
  return `${day} · ${joinTimes(start, end)} (${timeZone})`;
}

function ribbonHint(
  { subtasks, hasSpans, loadingSpans, spansFailed, kind }: BlockContent,
  readOnly: boolean,
): string {
  if (readOnly) return "From the shared timeline · activity detail stays on the member's device";
  if (spansFailed) return "From the timeline only · its apps and sites couldn't be read";
  if (!loadingSpans && !hasSpans) return 'From the timeline only';
  return kind === 'tasks' && subtasks.length > 1
    ? 'Every app and site · hover a task to spotlight it'
    : 'Every app and site in this window';
}

function stateChip(block: TimelineBlock): string | undefined {
  if (block.is_live) return 'In progress';
  if (block.is_settling) return 'Still settling';
  return block.is_user ? 'Added by you' : undefined;
}

function Heading(props: { block: TimelineBlock; subtasks: readonly BlockSubtask[]; readOnly: boolean }) {
  const { block, subtasks, readOnly } = props;
  // Shown until the renamed rows have come back.
  const [given, setGiven] = useState<{ from: string; name: string }>();
  const [editing, setEditing] = useState(false);
  const title = given?.from === block.title ? given.name : block.title;
  const ids = inferredEventIds(block);
  const canRename = !readOnly && (Boolean(block.edit) || ids.length > 0);
  const label = block.edit ? 'Rename this stretch' : 'Rename this task';
  const chip = stateChip(block);
  const isUnfinished = block.is_live || block.is_settling;

  const rename = async (name: string) => {
    setEditing(false);
    setGiven({ from: block.title, name });
    const [main, other] = subtasks.filter(isMainTask);
    const soleTask = other ? undefined : main?.title;
    const renamed = block.edit
      ? await renameStretch(block.edit, name, soleTask)
      : await renameRows(ids, name);
    if (!renamed) setGiven(given);
  };

  return (
    <div className="mt-1 flex min-h-9 items-center gap-2">
      {editing ? (
        <NameField
          label={label}
          name={title}
          maxLength={block.edit ? STRETCH_NAME_MAX : TASK_NAME_MAX}
          onSubmit={(name) => void rename(name)}
          onCancel={() => setEditing(false)}
        />
      ) : (
        <h2 className="selectable wrap-anywhere min-w-0 font-semibold text-20">{title}</h2>
      )}
      {canRename && !editing && (
        <IconButton size="small" label={label} icon={<Pencil />} onClick={() => setEditing(true)} />
      )}
      {chip && (
        <span
          title={isUnfinished && !canRename && !readOnly ? RENAMING_COMES_LATER : undefined}
          className="ml-auto shrink-0 rounded-full border border-line px-2 py-0.5 text-12 text-soft"
        >
          {chip}
        </span>
      )}
    </div>
  );
}

function BlockStatTile(props: { label: string; value: ReactNode; detail: string }) {
  return (
    <div className="min-w-0 flex-1 rounded-card border border-line px-3 py-2">
      <div className="text-12 text-soft">{props.label}</div>
      <div className="tabular font-semibold text-15">{props.value}</div>
      <div className="truncate text-12 text-faint" title={props.detail}>
        {props.detail}
      </div>
    </div>
  );
}

function Figures({ block, content }: { block: TimelineBlock; content: BlockContent }) {
  // `total_minutes` is rounded: it is 0 for a few seconds, and may exceed the minutes worked.
  const activeMinutes =
    block.total_minutes || block.multitasks.reduce((sum, { minutes }) => sum + minutes, 0);
  const active = formatSeconds(activeMinutes * 60);
  const worked = formatSeconds(Math.max(block.span_minutes, block.total_minutes) * 60);
  const { subtasks, taskSwitches, kind } = content;
  const [first] = subtasks;
  return (
    <div className="mt-3 flex gap-2">
      {kind === 'pool' ? (
        <>
          <BlockStatTile label="Worked" value={worked} detail="wall-clock window" />
          <BlockStatTile label="Active" value={active} detail="recorded activity" />
        </>
      ) : (
        <>
          <BlockStatTile label="Active" value={active} detail={`of ${worked} worked`} />
          <BlockStatTile
            label="Tasks"
            value={subtasks.length}
            detail={subtasks.length === 1 ? 'single task' : 'in this block'}
          />
          <BlockStatTile label="Switches" value={taskSwitches} detail="between tasks" />
          {subtasks.length > 1 && (
            <BlockStatTile
              label="Focus"
              value={`${Math.round(first.share * 100)}%`}
              detail={`on ${first.title}`}
            />
          )}
        </>
      )}
    </div>
  );
}

function UserBlockCard({ block, readOnly, onRequestClose }: TaskBlockDetailProps) {
  const [state, setState] = useState<'idle' | 'armed' | 'running'>('idle');
  const ids = useMemo(() => userEventIds(block), [block]);
  const press = async () => {
    if (state !== 'armed') return setState('armed');
    setState('running');
    if (await deleteRows(ids)) onRequestClose?.();
    else setState('idle');
  };
  return (
    <div className="mt-4 rounded-card border border-line p-4">
      <p className="tabular font-semibold text-20">{formatSeconds(block.total_minutes * 60)}</p>
      <p className="tabular text-soft">{dayAndTimes(block)}</p>
      <p className="mt-2 text-soft">
        Added by you. Workmosaic doesn't attach recorded activity to tasks you add yourself.
      </p>
      {!readOnly && ids.length > 0 && (
        <Button
          look="danger"
          className="mt-3"
          icon={<Trash2 />}
          busy={state === 'running'}
          onClick={() => void press()}
          onBlur={() => setState((now) => (now === 'armed' ? 'idle' : now))}
          onMouseLeave={() => setState((now) => (now === 'armed' ? 'idle' : now))}
        >
          {{ idle: 'Remove from timeline', armed: 'Click again to confirm', running: 'Removing…' }[state]}
        </Button>
      )}
    </div>
  );
}
