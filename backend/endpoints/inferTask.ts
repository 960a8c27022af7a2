import { z } from 'zod';
import type { Backend } from '../backend.ts';
import { Conversations } from '../conversations.ts';
import type { ModelWording } from '../modelWording.ts';
import { Artifact, isCodingApp, type Subject, subjectOf } from '../subjects.ts';

/** A label for every visit that has `match` in its application, title, address or text. The rules don't apply to it. */
export interface FixedLabel {
  match: string;
  label: string;
  evidence?: string;
}

const RunningTask = z.object({ label: z.string(), evidence: z.string().optional() });
type RunningTask = z.infer<typeof RunningTask>;

const LabelingRequest = z.object({
  artifacts: z.array(Artifact),
  current_tasks: z.array(RunningTask).default([]),
});
type LabelingRequest = z.infer<typeof LabelingRequest>;

export interface NamedTask {
  label: string;
  evidence: string;
  continuation_of: string | null;
  span_ids: string[];
}

/** A visit shorter than this that was only on the way belongs to the work around it. */
const PASSING_SEC = 120;
const MAX_LISTED = 3;

/** The labeling function, by plain rules in place of a model. */
export function inferTaskEndpoints(
  backend: Backend,
  fixedLabels: readonly FixedLabel[] = [],
  wording?: ModelWording,
): void {
  for (const name of ['infer-task', 'infer-task-v2']) {
    backend.edgeFunction(name, LabelingRequest, (_caller, body) => {
      const tasks = nameTasks(body, fixedLabels);
      return { tasks: wording?.tasks(tasks, labelsOf(body.current_tasks)) ?? tasks };
    });
  }
}

const labelsOf = (tasks: readonly RunningTask[]) => new Set(tasks.map(({ label }) => label));

/** Sorts visits into tasks. The same work gets the same name each time, so a running task goes on under its own. */
export function nameTasks(
  { artifacts, current_tasks }: LabelingRequest,
  fixedLabels: readonly FixedLabel[] = [],
): NamedTask[] {
  const visits = artifacts.map((artifact): Visit => {
    const fixed = fixedLabels.find(({ match }) => textsOf(artifact).some((text) => text?.includes(match)));
    return { artifact, subject: subjectOf(artifact), fixed };
  });
  const known = knownNames(visits, current_tasks);
  const names = visits.map((visit) => visit.fixed?.label ?? nameOf(visit, known));
  const tasks = new Map<string, Visit[]>();
  for (const [index, visit] of visits.entries()) {
    const name = names[index] ?? nearestName(names, index) ?? visit.subject.general;
    tasks.set(name, [...(tasks.get(name) ?? []), visit]);
  }
  const running = labelsOf(current_tasks);
  return [...tasks].map(([label, members]) => ({
    label,
    evidence: members.find(({ fixed }) => fixed?.evidence)?.fixed?.evidence ?? describe(members),
    continuation_of: continuesTask(members, running.has(label)) ? label : null,
    span_ids: members.map(({ artifact }) => artifact.span_id),
  }));
}

interface Visit {
  artifact: Artifact;
  subject: Subject;
  fixed?: FixedLabel;
}

/**
 * Whether the visits continue the task of the same name. If the program knows no such task, it begins one. A call in an
 * application never continues another, although all calls there may have the same name.
 */
function continuesTask(members: readonly Visit[], isRunning: boolean): boolean {
  const calls = members.filter(({ artifact }) => artifact.call);
  return calls.length === 0 || (isRunning && calls.every(({ artifact }) => artifact.url));
}

function textsOf({ app, title, url, surface_text }: Artifact): (string | undefined)[] {
  return [app, title, url, surface_text];
}

interface KnownNames {
  /** By their lower-case form. */
  names: ReadonlyMap<string, string>;
  /** For each visit to a project in which the person has asked an agent, the work that it belongs to. */
  asked: ReadonlyMap<Subject, string>;
}

/** The running tasks and those that this batch begins. */
function knownNames(visits: readonly Visit[], currentTasks: readonly RunningTask[]): KnownNames {
  const names = new Map(currentTasks.map(({ label }) => [label.toLowerCase(), label]));
  const conversations = new Conversations(currentTasks);
  const asked = new Map<Subject, string>();
  for (const { artifact, subject, fixed } of visits) {
    if (fixed || !subject.own) continue;
    const begun = !subject.asked && isCodingApp(artifact.app ?? '') && conversations.latestIn(subject.own);
    if (begun) asked.set(subject, begun);
    if (begun || !subject.startsOwn) continue;
    if (subject.asked) {
      asked.set(subject, conversations.labelOf(subject.place, subject.asked, subject.own));
      if (asked.get(subject) !== subject.own) continue;
    }
    if (!names.has(subject.own.toLowerCase())) names.set(subject.own.toLowerCase(), subject.own);
  }
  return { names, asked };
}

/** Null for a visit that has no name of its own and takes that of the work around it. */
function nameOf({ artifact, subject }: Visit, { names, asked }: KnownNames): string | null {
  const own = asked.get(subject) ?? names.get(subject.own?.toLowerCase() ?? '');
  if (own) return own;
  if (isPassing({ artifact, subject })) return null;
  return names.get(subject.general.toLowerCase()) ?? subject.general;
}

function isPassing({ artifact, subject }: Visit): boolean {
  return subject.passesBy && (artifact.active_seconds ?? 0) < PASSING_SEC;
}

/** The name of the next named visit, as a passing visit was on the way there; else of the one before. */
function nearestName(names: readonly (string | null)[], index: number): string | null {
  return names.slice(index).find(Boolean) ?? names.slice(0, index).findLast(Boolean) ?? null;
}

/** One line on what was in front, the longest first. */
function describe(members: readonly Visit[]): string {
  const telling = members.filter((visit) => !isPassing(visit));
  const subjects = (telling.length > 0 ? telling : [...members])
    .sort((a, b) => (b.artifact.active_seconds ?? 0) - (a.artifact.active_seconds ?? 0))
    .map(({ subject }) => subject);
  const asked = subjects.find((subject) => subject.asked);
  if (asked) return `${asked.place}: “${asked.shown}”`;
  const listed = (field: 'place' | 'shown') =>
    [...new Set(subjects.map((subject) => subject[field]))].filter(Boolean).slice(0, MAX_LISTED).join(', ');
  const inFront = [listed('place'), listed('shown')].filter(Boolean).join(': ');
  const quote = subjects.find((subject) => subject.quote)?.quote;
  return quote ? `${inFront} — “${quote}”` : inFront;
}
