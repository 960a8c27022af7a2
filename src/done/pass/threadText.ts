/** Words one thread's day for the backend. The text's hash is stored, so equal inputs must give equal text. */
import { cutText, formatFullDay, ONE_MINUTE_MS, oneLine, rowEndMs, type ZoneClock } from '@workmosaic/shared';
import type { TaskEventRow } from '../../bridge/storeRows.ts';
import type { EvidenceItem } from '../../stats/index.ts';
import { hostOf, isLlmChatApp } from '../../taskInference/index.ts';
import { type ClickItem, clip, type DoneSpan, type Item } from './items.ts';

const PREFIX: Record<Item['type'], string> = { line: 'L', edit: 'E', click: 'C', meeting: 'M' };
const OWN_LINE_CLIP = 2000;
const REPLY_CLIP = 700;
const PLACE_TITLE_CLIP = 70;
const STORED_TITLE_CLIP = 200;

export type DoneBlock = Pick<
  TaskEventRow,
  | 'title'
  | 'local_date'
  | 'occurred_at'
  | 'inference_window'
  | 'session_id'
  | 'surfaces'
  | 'evidence'
  | 'duration_minutes'
>;

/** The clock of a day that is listed. */
export interface DayClock extends ZoneClock {
  dayEndMs: number;
}

export const timeOn = (clock: DayClock, instantMs: number): Pick<EvidenceItem, 'time' | 'next_day'> => ({
  time: clock.time24(instantMs),
  ...(instantMs >= clock.dayEndMs && { next_day: true }),
});

export type PlacedItem = Item & { span: DoneSpan };

interface Thread {
  label: string;
  day: string;
  selfNames: readonly string[];
  blocks: readonly DoneBlock[];
  /** In time order. */
  items: readonly PlacedItem[];
}

export function renderBody({ label, day, selfNames, blocks, items }: Thread, clock: DayClock) {
  const { lines, evidence, prompts } = renderItems(items, clock);
  const body = [
    `Thread: ${label}`,
    `Day: ${formatFullDay(day)}`,
    ...(selfNames.length > 0 ? [`The user's names: ${selfNames.join(', ')}`] : []),
    '',
    'Time blocks:',
    ...(blocks.length > 0 ? blockLines(blocks, clock) : ['- none settled on this day']),
    '',
    'What the user did, in time order:',
    ...lines,
  ].join('\n');
  return { body, evidence, prompts };
}

function blockLines(blocks: readonly DoneBlock[], clock: ZoneClock): string[] {
  const timeOf = (instantMs: number | null) =>
    Number.isFinite(instantMs) ? clock.time24(instantMs!) : '??:??';
  const contexts = blocks.map(({ evidence }) => oneLine(evidence ?? ''));
  return blocks.map((block, index) => {
    const when = `${timeOf(Date.parse(block.occurred_at))}-${timeOf(rowEndMs(block))}`;
    const context = contexts[index] === contexts[index - 1] ? '' : contexts[index];
    return [`- ${when} (${block.duration_minutes ?? 0}m) ${block.title}`, block.surfaces?.join(', '), context]
      .filter(Boolean)
      .join(' | ');
  });
}

function renderItems(items: readonly PlacedItem[], clock: DayClock) {
  const counts = { line: 0, edit: 0, click: 0, meeting: 0 };
  const evidence = new Map<string, EvidenceItem>();
  const prompts = new Map<string, number>();
  let lastPlace = '';
  const lines = items.map((item) => {
    counts[item.type] += 1;
    const id = `${PREFIX[item.type]}${counts[item.type]}`;
    const shown = evidenceOf(item, clock);
    evidence.set(id, shown);
    if (isPrompt(item)) prompts.set(id, item.t);
    const place = placeOf(item.span);
    const newPlace = place && place !== lastPlace ? ` ${place}` : '';
    lastPlace = place || lastPlace;
    return `[${id}] ${shown.time}${newPlace} | ${shown.text}`;
  });
  return { lines, evidence, prompts };
}

function isPrompt(item: PlacedItem): boolean {
  return item.type === 'line' && item.you && (item.isPrompt || isLlmChatApp(item.span.app));
}

export function evidenceOf(item: PlacedItem, clock: DayClock): EvidenceItem {
  const { surface_type, surface_identity, app, asked_in } = item.span;
  return {
    ...timeOn(clock, item.t),
    kind: item.type,
    text: itemText(item, clock),
    surface_type,
    surface_identity,
    surface_title: titleOf(item.span, STORED_TITLE_CLIP),
    app,
    ...(item.type === 'line' && item.isPrompt && asked_in && { asked_in }),
  };
}

function titleOf({ surface_title }: DoneSpan, cap: number): string {
  return clip(oneLine(surface_title ?? ''), cap);
}

function placeOf(span: DoneSpan): string {
  const source = (span.surface_type === 'web' ? hostOf(span.surface_identity) : span.app) ?? '';
  const title = titleOf(span, PLACE_TITLE_CLIP);
  return title && title !== source ? `${source}, "${title}"` : source;
}

function itemText(item: Item, clock: ZoneClock): string {
  switch (item.type) {
    case 'line':
      return item.you ? `you wrote: ${clip(item.text, OWN_LINE_CLIP)}` : `reply: ${bothEnds(item.text)}`;
    case 'edit':
      return `you wrote in a note: ${item.text}`;
    case 'click':
      return clickText(item);
    case 'meeting': {
      const minutes = Math.max(1, Math.round((item.end - item.t) / ONE_MINUTE_MS));
      return `you were in a meeting on ${item.app}, ${minutes} min, until ${clock.time24(item.end)}`;
    }
  }
}

/** A long reply tells at its start what it is about, and at its end what came of it. */
function bothEnds(reply: string): string {
  if (reply.length <= REPLY_CLIP) return reply;
  const end = reply.slice(-REPLY_CLIP / 2).replace(/^[\uDC00-\uDFFF]/, '');
  return `${cutText(reply, REPLY_CLIP / 2)} … ${end}`;
}

function clickText({ control, said, showed }: ClickItem): string {
  const quoted = (texts: readonly string[]) => texts.map((text) => `"${text}"`);
  const parts = [`you clicked "${control}"`];
  if (said.length > 0) parts.push(`the page said: ${quoted(said).join(', ')}`);
  if (showed.length > 0) parts.push(`then the page showed: ${quoted(showed).join(' | ')}`);
  return parts.join('; ');
}
