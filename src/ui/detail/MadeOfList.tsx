import { ChevronRight, Pencil } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../kit/index.ts';
import { ColorDot, drawnColor, formatSeconds } from '../surfaces/index.ts';
import type { BlockSubtask, TimelineBlock } from '../timeline/index.ts';
import { renameRows, renameTargets } from './corrections.ts';
import { FoldRow } from './FoldRow.tsx';
import { NameField } from './NameField.tsx';
import type { TicketLink } from './TicketChip.tsx';
import { isMainTask } from './useBlockDetail.ts';

const TASK_NAME_MAX = 200;
const percent = (share: number) => `${Math.round(share * 100)}%`;

interface MadeOfListProps {
  block: TimelineBlock;
  tasks: readonly BlockSubtask[];
  canRename: boolean;
  focusTask: number | null;
  onFocusTask: (index: number | null) => void;
  onOpenTask: (index: number) => void;
  ticketOf: (title: string) => TicketLink | undefined;
}

/** The tasks of a block, largest first; several that were only glanced at share one row. */
export function MadeOfList(props: MadeOfListProps) {
  const { block, tasks, canRename } = props;
  const [unfolded, setUnfolded] = useState(false);
  const [editing, setEditing] = useState<number | null>(null);
  const [given, setGiven] = useState<ReadonlyMap<string, string>>(new Map());

  const rename = async (index: number, name: string) => {
    setEditing(null);
    const { title } = tasks[index];
    setGiven((names) => new Map(names).set(title, name));
    const isStored = await renameRows(renameTargets(block, title), name);
    if (!isStored) setGiven((names) => new Map(names).set(title, given.get(title) ?? title));
  };

  const indexed = tasks.map((task, index) => ({ task, index }));
  const glances = indexed.filter(({ task }) => !isMainTask(task));
  const folds = glances.length >= 2;
  const row = ({ task, index }: (typeof indexed)[number]) => (
    <TaskRowItem
      key={task.title}
      task={task}
      name={given.get(task.title) ?? task.title}
      ticket={props.ticketOf(task.title)?.item_key}
      focus={props.focusTask === null ? undefined : props.focusTask === index}
      canRename={canRename && isMainTask(task) && renameTargets(block, task.title).length > 0}
      besidePencils={canRename}
      editing={editing === index}
      onEdit={(on) => setEditing(on ? index : null)}
      onRename={(name) => void rename(index, name)}
      onFocus={(on) => props.onFocusTask(on ? index : null)}
      onOpen={() => props.onOpenTask(index)}
    />
  );
  const glanceMinutes = glances.reduce((sum, { task }) => sum + task.minutes, 0);
  const glanceShare = glances.reduce((sum, { task }) => sum + task.share, 0);

  return (
    <section className="mt-5">
      <h3 className="mb-1 font-semibold">Made of</h3>
      <ul>{(folds ? indexed.filter(({ task }) => isMainTask(task)) : indexed).map(row)}</ul>
      {folds && (
        <FoldRow
          label={`Brief glances · ${glances.length} tasks`}
          figures={`${formatSeconds(glanceMinutes * 60)} · ${percent(glanceShare)}`}
          open={unfolded}
          onToggle={() => setUnfolded((open) => !open)}
        />
      )}
      {folds && unfolded && <ul>{glances.map(row)}</ul>}
    </section>
  );
}

interface TaskRowItemProps {
  task: BlockSubtask;
  name: string;
  ticket?: string;
  /** Whether this task is in focus, where any is. */
  focus?: boolean;
  canRename: boolean;
  /** Without a pencil of its own the row leaves room for one, so that the figures stay in line. */
  besidePencils: boolean;
  editing: boolean;
  onEdit: (on: boolean) => void;
  onRename: (name: string) => void;
  onFocus: (on: boolean) => void;
  onOpen: () => void;
}

function TaskRowItem(props: TaskRowItemProps) {
  const { task, name, focus, editing } = props;
  return (
    <li
      onMouseEnter={() => props.onFocus(true)}
      onMouseLeave={() => props.onFocus(false)}
      className="relative mb-1 flex items-center pb-1"
    >
      <span
        aria-hidden
        className="pointer-events-none absolute bottom-0 left-0 h-1 rounded-full transition-opacity duration-150"
        style={{
          width: percent(task.share),
          background: drawnColor(task.color),
          opacity: focus === false ? 0.25 : 1,
        }}
      />
      {editing ? (
        <div className="relative flex h-9 flex-1 items-center gap-2 px-2">
          <NameField
            label={`Rename ${name}`}
            name={name}
            maxLength={TASK_NAME_MAX}
            onSubmit={props.onRename}
            onCancel={() => props.onEdit(false)}
          />
        </div>
      ) : (
        <>
          <button
            type="button"
            data-task-row
            onClick={props.onOpen}
            className="relative flex h-9 min-w-0 flex-1 items-center gap-2 rounded-control px-2 text-left hover:bg-hover"
          >
            <ColorDot color={task.color} />
            <span dir="auto" className="truncate" title={name}>
              {name}
            </span>
            {props.ticket && (
              <span className="max-w-40 shrink-0 truncate rounded-control border border-line px-1.5 text-12 text-soft">
                {props.ticket}
              </span>
            )}
            <span className="tabular ml-auto shrink-0 text-12 text-soft">
              {formatSeconds(task.minutes * 60)}
            </span>
            <span className="tabular w-9 shrink-0 text-right text-12 text-soft">{percent(task.share)}</span>
            <ChevronRight aria-hidden className="size-4 shrink-0 text-faint" />
          </button>
          {props.besidePencils && !props.canRename && <span className="w-7 shrink-0" />}
          {props.canRename && (
            <IconButton
              size="small"
              label={`Rename ${name}`}
              icon={<Pencil />}
              className="relative"
              onClick={() => props.onEdit(true)}
            />
          )}
        </>
      )}
    </li>
  );
}
