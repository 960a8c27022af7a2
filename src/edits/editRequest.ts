import { clockOfZone, rankedTotals } from '@workmosaic/shared';
import type { StretchGroup } from '../bridge/storeRows.ts';
import type { RunBlock } from '../stats/index.ts';
import { blocksOfGroup, measure, type Plan, sendableNameOf } from './dayEdit.ts';
import { shortTitle, tasksOf } from './groupNames.ts';

const MAX_TASKS = 6;
const MAX_PLACES = 3;

interface RequestInputs extends Pick<Plan, 'units' | 'sendable'> {
  groups: readonly StretchGroup[];
  tz: string;
  date: string;
  /** The profile of the person's work. */
  context: string;
}

/** The body of a call to `edit-day`: the new stretches and the groups that they may join, both numbered from 1. */
export function buildRequest({ units, groups, sendable, tz, date, context }: RequestInputs) {
  const { time12 } = clockOfZone(tz);
  const describe = (blocks: readonly RunBlock[]) => {
    const { start, end, activeMin } = measure(blocks);
    return {
      when: blocks.length > 0 ? `${time12(start)} to ${time12(end)}` : '',
      activeMin: Math.round(activeMin),
      tasks: tasksOf(blocks)
        .slice(0, MAX_TASKS)
        .map(({ title, min }) => ({ title: shortTitle(title), min: Math.round(min) })),
    };
  };
  return {
    context,
    date,
    settledThrough: units.length > 0 ? time12(Math.max(...units.map(({ end }) => end))) : '',
    groups: groups.map((group, position) => ({
      index: position + 1,
      name: sendableNameOf(group, sendable),
      ...describe(blocksOfGroup(group, sendable.blocks)),
    })),
    stretches: units.map(({ members, continues }, position) => {
      const blocks = members.flatMap(({ id }) => sendable.blocks.get(id) ?? []);
      return {
        index: position + 1,
        ...describe(blocks),
        blocks: blocks.length,
        where: placesOf(blocks),
        continues: continues === null ? null : continues + 1,
      };
    }),
  };
}

function placesOf(blocks: readonly RunBlock[]): string[] {
  const totals = rankedTotals(
    blocks.flatMap(({ keys, activeMin }) => [...keys].map((key) => ({ key, activeMin }))),
    (place) => place.key,
    (place) => place.activeMin,
  );
  return totals.slice(0, MAX_PLACES).map(([key]) => key.replace(/^app:/, ''));
}
