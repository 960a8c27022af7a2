/** Lists what got done in a thread on one day. Reads the thread's text by plain rules, in place of a model. */
import { cutText, groupBy, pluralize } from '@workmosaic/shared';
import { stemsOf } from '../conversations.ts';
import { capitalize, conversationName, isChat, isCodeSite, isCodingApp, subjectOf } from '../subjects.ts';

const ITEM =
  /^\[([LECM]\d+)\] \d\d:\d\d(?: (.*?))? \| (you wrote in a note|you wrote|reply|you clicked|you were in a meeting):? (.*)$/;
const PUSH = /^\[(P\d+)\] \d\d:\d\d (\S+) \(.*?\): "(.*)"$/;
const ASSISTANTS = /^(claude|chatgpt|claude\.ai|chatgpt\.com|gemini\.google\.com)$/i;
const CHAT_LINE = /^([^:]{1,40}): /;
/** A message that tells of finished work. */
const REPORT =
  /^(?:i (?:have |just )?|i've |just )?((?:approved|booked|closed|deployed|finished|fixed|found|merged|published|released|resolved|reviewed|sent|shipped|signed|submitted|updated|wrote)\b.*)/i;
const IRREGULAR_PAST: Record<string, string> = {
  send: 'Sent',
  submit: 'Submitted',
  reply: 'Replied to',
  pay: 'Paid',
  apply: 'Applied',
};
const MAX_TITLE_CHARS = 100;

export interface DoneEntry {
  kind: 'done' | 'progress';
  title: string;
  evidence: string[];
}

interface Item {
  id: string;
  /** An application or a host, perhaps with a title. */
  place: string;
  /** What the person did, as the text words it: "you wrote", "you clicked" … */
  act: string;
  text: string;
}

interface Place {
  source: string;
  /** The site or program, as people call it. */
  name: string;
  /** The channel, document or meeting. */
  shown: string;
  isChat: boolean;
}

/** Null for a text that tells of nothing that the person did. */
export function doneEntriesOf(input: string): DoneEntry[] | null {
  const lines = input.split('\n');
  const items = itemsOf(lines);
  if (items.length === 0) return null;
  const entries = [...groupBy(items, (item) => item.place)].flatMap(([place, itemsOfPlace]) =>
    entriesAt(placeOf(place), itemsOfPlace),
  );
  return [...entries, ...pushEntries(lines, items)].map((entry) => ({
    ...entry,
    title: shorten(entry.title),
  }));
}

/** The text names a place only where it changes, so an item without one has that of the item before. */
function itemsOf(lines: readonly string[]): Item[] {
  const items: Item[] = [];
  for (const line of lines) {
    const [, id, place = items.at(-1)?.place ?? '', act, text] = ITEM.exec(line) ?? [];
    if (id) items.push({ id, place, act, text });
  }
  return items;
}

function placeOf(printed: string): Place {
  const [, source, title] = /^(.*?)(?:, "(.*)")?$/.exec(printed)!;
  const where = /^[a-z0-9-]+(\.[a-z0-9-]+)+$/.test(source) ? { url: `https://${source}/` } : { app: source };
  // A meeting's tab begins with its service, and a pull request's names its author.
  const plainTitle = title?.replace(/^Meet [-–] | by \S+(?= · Pull Request)/, '');
  const { place, shown, general } = subjectOf({ span_id: '', title: plainTitle, ...where });
  return { source, name: place, shown: conversationName(shown), isChat: isChat(general) };
}

function entriesAt(place: Place, items: readonly Item[]): DoneEntry[] {
  const ofAct = (wanted: string) => items.filter(({ act }) => act === wanted);
  const subject = place.shown ? `“${place.shown}”` : place.name;
  const [meetings, notes] = [ofAct('you were in a meeting'), ofAct('you wrote in a note')];
  return [
    ...entryOf('done', `Attended ${subject}`, meetings),
    ...entryOf('progress', `Wrote notes in ${subject}`, notes),
    ...lineEntries(place, ofAct('you wrote'), ofAct('reply')),
    ...ofAct('you clicked').flatMap((click) => clickEntry(subject, click, ofAct('you wrote').length > 0)),
  ];
}

function entryOf(kind: DoneEntry['kind'], title: string, items: readonly Item[]): DoneEntry[] {
  return items.length > 0 ? [{ kind, title, evidence: items.map(({ id }) => id) }] : [];
}

/** Quotes the messages that report finished work. For all others together, one entry only names the place. */
function lineEntries(place: Place, lines: readonly Item[], replies: readonly Item[]): DoneEntry[] {
  if (lines.length === 0) return [];
  // What a coding agent was asked is no outcome; what was pushed for it is.
  if (isCodingApp(place.source)) return [];
  if (ASSISTANTS.test(place.source)) {
    const question = /^.*?(?:\?|(?=[.!]?$|[.!]\s))/.exec(lines[0].text)![0];
    return entryOf('progress', `Asked ${place.name}: ${question}`, lines);
  }
  const reports = lines.flatMap((line) => entryOf('done', reportOf(line), reportOf(line) ? [line] : []));
  return reports.length > 0 ? reports : entryOf('progress', conversationTitle(place, replies), lines);
}

function conversationTitle({ source, name, shown, isChat }: Place, replies: readonly Item[]): string {
  if (!shown) return `Wrote in ${name}`;
  if (!isChat) return `${isCodeSite(source) ? 'Commented on' : 'Wrote in'} “${shown}”`;
  if (!shown.startsWith('#')) return `Talked with ${shown} on ${name}`;
  const others = [...new Set(replies.flatMap(({ text }) => CHAT_LINE.exec(text)?.[1] ?? []))];
  return others.length > 0
    ? `Talked with ${others.slice(0, 2).join(' and ')} in ${shown}`
    : `Wrote in ${shown}`;
}

function reportOf({ text }: Item): string {
  const recipient = /^to ([^:]{1,60}): /.exec(text)?.[1];
  return recipient
    ? `Sent an email to ${recipient}`
    : capitalize(REPORT.exec(firstSentence(text))?.[1] ?? '');
}

function clickEntry(subject: string, click: Item, hasLines: boolean): DoneEntry[] {
  const [, verb, rest] = /^"(\p{L}+)([^"(\u202A]*)/u.exec(click.text) ?? [];
  // The entry for the sent message tells more than one for the click on Send.
  if (!verb || (hasLines && /^send$/i.test(verb))) return [];
  const past = IRREGULAR_PAST[verb.toLowerCase()] ?? capitalize(verb.replace(/e?$/, 'ed'));
  return entryOf('done', `${past}${rest.trim() ? `${rest.trimEnd()}:` : ''} ${subject}`, [click]);
}

/**
 * The pushes that were made for the thread: those given to it, or else those whose commits share words with it or whose
 * repository an agent was asked in. "Continue." tells nothing more.
 */
function pushEntries(lines: readonly string[], items: readonly Item[]): DoneEntry[] {
  const prompted = items.filter(({ place }) => isCodingApp(placeOf(place).source));
  const prompts = prompted.map(({ id }) => id);
  const threadStems = stemsOf([lines[0], ...items.map(({ text }) => text)].join(' '));
  const projects = new Set(prompted.flatMap(({ place }) => place.toLowerCase().split(/[^\w.-]+/)));
  const isOfThread = (repo: string, subjects: string) =>
    [...stemsOf(subjects)].some((stem) => threadStems.has(stem)) ||
    projects.has(repo.split('/').at(-1)!.toLowerCase());
  const areGivenToThread = lines.includes('Pushes from this thread:');
  return lines.flatMap((line): DoneEntry[] => {
    const [, id, repo, subjects] = PUSH.exec(line) ?? [];
    if (!id || !(areGivenToThread || isOfThread(repo, subjects))) return [];
    const [first, ...later] = subjects.split('"; "').reverse();
    const more = later.length > 0 ? ` and ${pluralize(later.length, 'more commit')}` : '';
    return [{ kind: 'done', title: `Pushed “${first}”${more} to ${repo}`, evidence: [id, ...prompts] }];
  });
}

function firstSentence(text: string): string {
  return text.split(/[.!?](?:\s|$)/, 1)[0];
}

function shorten(title: string): string {
  return title.length > MAX_TITLE_CHARS
    ? `${cutText(title, MAX_TITLE_CHARS).replace(/\s+\S*$/, '')}…`
    : title;
}
