import { equalsIgnoreCase } from '@workmosaic/shared';
import { z } from 'zod';

const Tasks = z.array(z.object({ title: z.string() }));

export const EditRequest = z.object({
  groups: z.array(z.object({ index: z.int(), name: z.string(), tasks: Tasks })),
  stretches: z.array(z.object({ index: z.int(), tasks: Tasks, continues: z.int().nullable() })),
});

interface Group {
  stretches: number[];
  existing: number | null;
  name: string;
}

/** The stretches of a day in which the same task took the most time are one piece of work. */
export function groupStretches({ groups, stretches }: z.infer<typeof EditRequest>): Group[] {
  const mainTask = (tasks: z.infer<typeof Tasks>) => tasks[0]?.title ?? '';
  const known: (Group & { task: string })[] = groups.map(({ index, name, tasks }) => ({
    stretches: [],
    existing: index,
    name,
    task: mainTask(tasks),
  }));
  for (const { index, tasks, continues } of stretches) {
    const task = mainTask(tasks);
    const group =
      known.find(({ existing }) => continues !== null && existing === continues) ??
      known.find((each) => equalsIgnoreCase(each.task, task));
    if (group) group.stretches.push(index);
    else known.push({ stretches: [index], existing: null, name: task, task });
  }
  return known.filter((group) => group.stretches.length > 0).map(({ task: _task, ...group }) => group);
}
