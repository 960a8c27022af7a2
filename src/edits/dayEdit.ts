/** The rules of a day's named groups. Groups are only appended and only grow, so a group's position is its identity. */
import { createHash } from 'node:crypto';
import {
  highestBy,
  isReservedName,
  ONE_MINUTE_MS,
  recordOf,
  recordsOf,
  sumOf,
  TASK_INFERENCE_CONFIG,
} from '@workmosaic/shared';
import type { StretchGroup, TaskEventRow } from '../bridge/storeRows.ts';
import { collapseToRuns, type Run, type RunBlock } from '../stats/index.ts';
import { compositionName, nameFor, tasksOf, usableName } from './groupNames.ts';

const { GLANCE_SEC } = TASK_INFERENCE_CONFIG;
/** The backend is not asked about stretches with fewer active minutes. */
const UNIT_MIN_ACTIVE = 2;
/** A stretch too short to ask about joins the nearest group, if one lies within this time. */
const TINY_ATTACH_MS = 15 * ONE_MINUTE_MS;

/** The blocks of a run that are in no group yet. Every row of the run is final. */
export interface Stretch {
  run: Run;
  members: RunBlock[];
  activeMin: number;
  start: number;
  end: number;
  /** The position of the group that holds the run's other blocks. */
  continues: number | null;
}

export interface Plan {
  /** The stretches to ask the backend about. */
  units: Stretch[];
  /** The stretches that are too short for that. */
  tiny: Stretch[];
  /** By row id. */
  blockOf: ReadonlyMap<string | null, RunBlock>;
}

/** Throws for rows of more than one day. */
export function planPass({
  rows,
  groups,
}: {
  rows: readonly TaskEventRow[];
  groups: readonly StretchGroup[];
}): Plan {
  const final = new Set<string | null>(
    rows.filter(({ id, settled, source }) => id && settled !== 0 && source !== 'user').map(({ id }) => id),
  );
  const groupOf = new Map<string | null, number>(
    groups.flatMap(({ rowIds }, position) => rowIds.map((id) => [id, position] as const)),
  );
  const { runs, blocks } = collapseToRuns(rows);
  const stretches: Stretch[] = [];
  for (const run of runs.toSorted((a, b) => a.start - b.start)) {
    const members = run.members.filter(({ id }) => !groupOf.has(id));
    if (members.length === 0 || !run.members.every(({ id }) => final.has(id))) continue;
    const placed = run.members.find(({ id }) => groupOf.has(id));
    stretches.push({ run, members, ...measure(members), continues: groupOf.get(placed?.id ?? null) ?? null });
  }
  return {
    units: stretches.filter(({ activeMin }) => activeMin >= UNIT_MIN_ACTIVE),
    tiny: stretches.filter(({ activeMin }) => activeMin < UNIT_MIN_ACTIVE),
    blockOf: new Map(blocks.map((block) => [block.id, block])),
  };
}

export function measure(blocks: readonly RunBlock[]): Pick<Stretch, 'activeMin' | 'start' | 'end'> {
  return {
    activeMin: sumOf(blocks, (block) => block.activeMin),
    start: Math.min(...blocks.map((block) => block.start)),
    end: Math.max(...blocks.map((block) => block.end)),
  };
}

export function blocksOfGroup({ rowIds }: StretchGroup, blockOf: Plan['blockOf']): RunBlock[] {
  return rowIds.flatMap((id) => blockOf.get(id) ?? []);
}

const rowIdsOf = (stretches: readonly Stretch[]) =>
  stretches.flatMap(({ members }) => members.map(({ id }) => id!));

/** Tells whether a later pass would ask about the same rows again. */
export function fingerprintOf(units: readonly Stretch[]): string {
  return createHash('sha1').update(rowIdsOf(units).sort().join('\n')).digest('hex').slice(0, 16);
}

/**
 * The groups after the backend's answer `out`, which may be malformed. The answer decides which stretches go together,
 * and proposes names. It can't move rows between groups, nor replace the person's own name or one that follows from
 * the group's tasks.
 */
export function applyResponse({
  groups,
  units,
  tiny,
  out,
  blockOf,
}: Plan & { groups: readonly StretchGroup[]; out: unknown }): StretchGroup[] {
  const next = groups.map(({ name, rowIds, userNamed }) => ({
    name,
    rowIds: [...rowIds],
    userNamed: userNamed === true,
  }));
  const addGroup = (name: string, stretches: Stretch[]) =>
    next.push({ name, rowIds: rowIdsOf(stretches), userNamed: false });
  const unplaced = new Set(units);

  for (const { numbers, existing, name } of proposalsOf(out)) {
    const stretches = numbers.map((number) => units[number - 1]).filter((unit) => unplaced.delete(unit));
    if (stretches.length === 0) continue;
    const group = existing <= groups.length ? next[existing - 1] : undefined;
    group?.rowIds.push(...rowIdsOf(stretches));
    if (!group) addGroup(nameFor(name, stretches[0].run.dominant), stretches);
    else if (!group.userNamed) group.name = nameFor(name, group.name);
  }
  for (const stretch of unplaced) {
    const group = next[stretch.continues ?? -1];
    if (group) group.rowIds.push(...rowIdsOf([stretch]));
    else addGroup(stretch.run.dominant, [stretch]);
  }
  for (const stretch of tiny) {
    const group = next[stretch.continues ?? -1] ?? nearestGroup(next, stretch, blockOf);
    group?.rowIds.push(...rowIdsOf([stretch]));
  }
  for (const group of next.filter(({ userNamed }) => !userNamed)) {
    group.name = compositionName(tasksOf(blocksOfGroup(group, blockOf))) ?? group.name;
  }
  return next;
}

/** The answer numbers stretches and groups from 1. An `existing` of 0 asks for a new group. */
function proposalsOf(out: unknown): { numbers: number[]; existing: number; name: unknown }[] {
  return recordsOf(recordOf(out).groups).map(({ stretches, existing, name }) => ({
    numbers: Array.isArray(stretches) ? stretches.filter(Number.isInteger) : [],
    existing: Number.isInteger(existing) ? Number(existing) : 0,
    name,
  }));
}

function nearestGroup(groups: readonly StretchGroup[], { start }: Stretch, blockOf: Plan['blockOf']) {
  const distanceOf = (group: StretchGroup) =>
    Math.min(
      ...blocksOfGroup(group, blockOf).map((block) => Math.max(block.start - start, start - block.end, 0)),
    );
  const nearest = highestBy(groups, (group) => -distanceOf(group));
  return nearest && distanceOf(nearest) <= TINY_ATTACH_MS ? nearest : undefined;
}

/** Rows that the person gave a new name. */
export interface RenamedRows {
  ids: readonly string[];
  /** Their names before. */
  from: readonly string[];
  to: string;
}

/** The groups after tasks were renamed: a name that the person didn't give follows the task that it stood for. */
export function followTasks(
  groups: readonly StretchGroup[],
  blockOf: Plan['blockOf'],
  { ids, from, to }: RenamedRows,
): StretchGroup[] {
  return groups.map((group) => {
    if (group.userNamed || !group.rowIds.some((id) => ids.includes(id))) return group;
    const tasks = tasksOf(blocksOfGroup(group, blockOf));
    const main = tasks.filter(({ title, min }) => min * 60 >= GLANCE_SEC && !isReservedName(title));
    const sole = main.length === 1 ? main[0].title : compositionName(tasks);
    return { ...group, name: sole ?? (from.includes(group.name) ? to : group.name) };
  });
}

/** The groups after the person named one of them. Unchanged if the name can't be used. */
export function renameGroup(groups: readonly StretchGroup[], index: number, given: string) {
  const name = usableName(given);
  if (name === null || !groups[index]) return groups;
  return groups.with(index, { name, rowIds: [...groups[index].rowIds], userNamed: true });
}
