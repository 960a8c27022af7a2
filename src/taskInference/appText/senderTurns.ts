/** The turns of an AI chat. Both applications open each message with a heading that only screen readers see. */

import { oneLine } from '@workmosaic/shared';
import type { Turn } from './packing.ts';
import { ancestors, type MacNode, type Range, SKIP, type WinNode, walk } from './windowTree.ts';

/** A heading's text and the sender that it names. */
export type Senders = readonly (readonly [heading: string, sender: string])[];

/** A turn's age, and how long an answer took. */
const STATUS =
  /^(just now|yesterday|\d+\s+(second|minute|hour|day|week|month)s?\s+ago|thought for ([a-z\d]+ ){0,4}(\d+[smh]|seconds?|minutes?|hours?))$/i;

/** Elements whose texts are no part of a message: labels of controls, and what the person has typed but not sent. */
const SENDER_HEADING_SKIP_ROLES: ReadonlySet<string> = new Set([
  'AXLink',
  'AXTextArea',
  'AXButton',
  'AXPopUpButton',
  'AXCheckBox',
  'AXToolbar',
]);
const BULLET = /^[•◦▪‣·*-]$/;

export interface OpenTurn extends Pick<Turn, 'sender' | 'seq'> {
  parts: string[];
}

export function closeTurns(turns: readonly OpenTurn[]): Turn[] {
  return turns.flatMap(({ sender, parts, seq }) => {
    const body = oneLine(parts.join(' '));
    return body ? [{ sender, body, ...(seq !== undefined && { seq }) }] : [];
  });
}

export function isStatus(text: string): boolean {
  return STATUS.test(text);
}

export function senderOf(senders: Senders, text: string, isPrefix: boolean): Senders[number] | undefined {
  return senders.find(([heading]) => (isPrefix ? text.startsWith(heading) : text === heading));
}

interface HeadingOptions {
  senders: Senders;
  /** A heading also carries the opening of its message. */
  prefix?: boolean;
  /** The heading of an answer by anybody else, whom it names. Answers may have such headings of their own. */
  otherSender?: RegExp;
  noise?: readonly string[];
}

/** `last` is the sender of the turn before. */
function namedBy(
  heading: string,
  last: string | null | undefined,
  { senders, prefix = false, otherSender }: HeadingOptions,
): Senders[number] | undefined {
  const other = last === 'You' ? otherSender?.exec(heading) : null;
  return senderOf(senders, heading, prefix) ?? (other ? [heading, other[1]] : undefined);
}

/** macOS: a turn is the static texts from its heading to the next. Whatever precedes the first, a sidebar say, is left out. */
export function extractBySenderHeadings(
  nodes: readonly MacNode[],
  range: Range,
  options: HeadingOptions,
): Turn[] {
  const { senders, prefix = false, noise = [] } = options;
  const turns: OpenTurn[] = [];
  walk(nodes, range, (node) => {
    if (SENDER_HEADING_SKIP_ROLES.has(node.role)) return SKIP;
    if (node.role === 'AXHeading') {
      const title = node.title.trim();
      const named = namedBy(title, turns.at(-1)?.sender, options);
      if (!named) return;
      turns.push({ sender: named[1], parts: [title.slice(named[0].length)] });
      return SKIP;
    }
    if (node.role !== 'AXStaticText') return;
    const text = node.value.trim();
    const repeatsHeading = prefix && senderOf(senders, text, true);
    if (!repeatsHeading && !isStatus(text) && !noise.includes(text)) turns.at(-1)?.parts.push(text);
  });
  return closeTurns(turns);
}

export interface SenderTurnOptions extends HeadingOptions {
  /** The last answer is still being written until one of these buttons shows in it. */
  actions?: readonly string[];
  /** The name of the article of a reply that is still being written. */
  streaming?: string;
  /** Whether the message lies whole inside its article, so that its turn ends there. */
  ownArticle?: (sender: string, articleName: string) => boolean;
  /** The message's number, from its article's name. */
  seqOf?: (articleName: string) => number | undefined;
}

interface WinTurn extends OpenTurn {
  isDone: boolean;
  end: number;
}

/**
 * Windows: the turns, none without a sender heading. A reply that is still being written is left for a later read,
 * since text that changes would upset the comparison of one read with the next.
 */
export function senderTurnLines(nodes: readonly WinNode[], options: SenderTurnOptions): Turn[] {
  const { noise = [], actions, streaming } = options;
  const headings = new Map<number, string>();
  let last: string | undefined;
  nodes.forEach(({ type, role, name }, i) => {
    const named = type === 'Text' && role === 'heading' ? namedBy(name, last, options) : undefined;
    if (!named) return;
    last = named[1];
    headings.set(i, last);
  });
  const places = [...headings.keys()];
  if (places.length === 0) return [];

  const around = ancestors(nodes, places[0]);
  const transcript = around.findLast((node) => node.subtreeEnd > places[places.length - 1]);
  let article = around.findLast((node) => node.role === 'article');
  const from = article && article.name === streaming ? article.subtreeEnd : places[0];
  const turns: WinTurn[] = [];
  let turn: WinTurn | null = null;
  let nextHeading = 0;

  walk(nodes, { from, to: transcript?.subtreeEnd ?? nodes.length }, (node, i) => {
    if (turn && i >= turn.end) turn = null;
    if (node.role === 'article') {
      turn = null;
      article = node;
      while (places[nextHeading] <= i) nextHeading += 1;
      const holdsHeading = places[nextHeading] < node.subtreeEnd;
      return holdsHeading && node.name !== streaming ? undefined : SKIP;
    }
    const sender = headings.get(i);
    if (sender) {
      const own = article && i < article.subtreeEnd ? article : undefined;
      const end = own && options.ownArticle?.(sender, own.name) ? own.subtreeEnd : nodes.length;
      turn = { sender, parts: [], isDone: false, seq: own && options.seqOf?.(own.name), end };
      turns.push(turn);
      return SKIP;
    }
    if (node.type === 'Button' || node.type === 'ToolBar') {
      if (turn && actions?.includes(node.name)) turn.isDone = true;
      return SKIP;
    }
    if (node.type === 'Edit' || node.type === 'StatusBar' || node.role === 'time') return SKIP;
    if (node.type !== 'Text' || node.subtreeEnd > i + 1) return;
    const { name } = node;
    if (!BULLET.test(name) && !isStatus(name) && !noise.includes(name)) turn?.parts.push(name);
  });

  const newest = turns.at(-1);
  if (actions && newest && newest.sender !== 'You' && !newest.isDone) turns.pop();
  return closeTurns(turns);
}
