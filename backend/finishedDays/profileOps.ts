/** Proposes profile entries from two weeks of work, by plain rules. The program checks each proposal again. */
import { groupBy, isReservedName, sumOf } from '@workmosaic/shared';
import { z } from 'zod';
import { bareName, isKindOfWork } from '../subjects.ts';

const MAX_OPS = 3;
const WORKSTREAM_HOURS = 3;
const WORKSTREAM_DAYS = 3;
/** The number of days on which a person or a term must come up. */
const RECURRING_DAYS = 2;
/** "Kick-off with Northwind", "One-on-one with Grace Hopper" */
const PARTNER = /\bwith (\p{Lu}[\p{L}'-]+(?: \p{Lu}[\p{L}'-]+)?)/u;

const Thread = z.object({
  id: z.string(),
  where: z.string(),
  hours: z.number(),
  days: z.number(),
  labels: z.array(z.string()),
});
type Thread = z.infer<typeof Thread>;

export const ProfileRequest = z.object({
  own: z.string(),
  declined: z.array(z.string()),
  entries: z.array(z.object({ id: z.string(), kind: z.string(), text: z.string() })),
  threads: z.array(Thread),
  corrections: z.array(z.object({ id: z.string(), from: z.string(), to: z.string() })),
});
type ProfileRequest = z.infer<typeof ProfileRequest>;

interface Addition {
  op: 'add';
  kind: string;
  name: string;
  text: string;
  evidence: string[];
}

const mentions = (text: string, name: string) =>
  bareName(name) !== '' && bareName(text).includes(bareName(name));
const threadText = ({ where, labels }: Thread) => [where, ...labels].join(' ');
const idsOf = (cited: readonly { id: string }[]) => cited.map(({ id }) => id);
const daysOf = (threads: readonly Thread[]) => sumOf(threads, (thread) => thread.days);

export function suggestProfile(request: ProfileRequest) {
  const { own, declined, entries, threads } = request;
  const known = [own, ...declined, ...entries.map(({ text }) => text)];
  const ops: Addition[] = [];
  for (const op of [...workstreams(threads), ...partners(threads), ...terms(request)]) {
    if (![...known, ...ops.map(({ name }) => name)].some((text) => mentions(text, op.name))) ops.push(op);
  }
  const assignments = threads.flatMap(({ id, labels }) => {
    const entry = entries.find(
      ({ kind, text }) => kind === 'workstream' && labels.some((label) => mentions(text, label)),
    );
    return entry ? [{ thread: id, entry: entry.id }] : [];
  });
  return { ops: ops.slice(0, MAX_OPS), assignments };
}

/** The threads by the task that took most of their time. Tasks that only name a kind of work are left out. */
function byTask(threads: readonly Thread[]): [string, Thread[]][] {
  const tasks = [...groupBy(threads, ({ labels }) => labels[0] ?? '')];
  return tasks.filter(([task]) => task && !isReservedName(task) && !isKindOfWork(task));
}

function placesOf(threads: readonly Thread[]): string {
  return [...new Set(threads.map(({ where }) => where.split(' · ', 1)[0]))].slice(0, 2).join(' and ');
}

function workstreams(threads: readonly Thread[]): Addition[] {
  return byTask(threads)
    .filter(
      ([, own]) => sumOf(own, ({ hours }) => hours) >= WORKSTREAM_HOURS && daysOf(own) >= WORKSTREAM_DAYS,
    )
    .map(([name, own]) => {
      const text = `${name}: ongoing work, mostly in ${placesOf(own)}`;
      return { op: 'add', kind: 'workstream', name, text, evidence: idsOf(own) };
    });
}

function partners(threads: readonly Thread[]): Addition[] {
  const met = new Set(
    threads.flatMap((thread) =>
      [thread.where, ...thread.labels].flatMap((text) => PARTNER.exec(text)?.[1] ?? []),
    ),
  );
  return [...met].flatMap((name): Addition[] => {
    const own = threads.filter((thread) => mentions(threadText(thread), name));
    if (daysOf(own) < RECURRING_DAYS) return [];
    return [
      {
        op: 'add',
        kind: 'person',
        name,
        text: `${name}: meets with the user regularly`,
        evidence: idsOf(own),
      },
    ];
  });
}

/** The names that the person gave to tasks, then the tasks that come up on several days. */
function terms({ threads, corrections }: ProfileRequest): Addition[] {
  const term = (name: string, text: string, evidence: string[]): Addition => ({
    op: 'add',
    kind: 'term',
    name,
    text,
    evidence,
  });
  const renamed = [...groupBy(corrections, ({ to }) => to)].flatMap(([name, own]) => {
    const seen = threads.filter((thread) => mentions(threadText(thread), name));
    if (own.length + daysOf(seen) < RECURRING_DAYS) return [];
    return term(name, `${name}: the user's name for ${own[0].from}`, idsOf([...own, ...seen]));
  });
  const recurring = byTask(threads)
    // A task such as "#webapp on Slack" is named after a place, and is no term.
    .filter(([name, own]) => own.some(({ days }) => days >= RECURRING_DAYS) && !mentions(name, placesOf(own)))
    .map(([name, own]) => term(name, `${name}: comes up regularly in ${placesOf(own)}`, idsOf(own)));
  return [...renamed, ...recurring];
}
