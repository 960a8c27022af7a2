/**
 * Window trees as the rules read them. Add-ons hand over whatever another application exposes, so everything is
 * checked here once, and the rules can trust it.
 */

import { isRecord, oneLine, recordsOf, textOf } from '@workmosaic/shared';

/** Far beyond any real window. Extraction runs on the main loop, so a larger read is not looked at. */
const MAX_NODES = 50_000;
const MAX_CHARS = 2_000_000;

interface Placed {
  depth: number;
  /** The index after its last descendant. */
  subtreeEnd: number;
}

/** An element of a macOS accessibility walk. */
export interface MacNode extends Placed {
  role: string;
  title: string;
  desc: string;
  value: string;
  current: string;
}

/** An element of a Windows UI Automation tree. */
export interface WinNode extends Placed {
  type: string;
  name: string;
  /** In web content, the element's HTML classes. */
  className: string;
  role: string;
}

/** A named element of a Windows read, in document order and without depth. */
export interface WinControl {
  type: string;
  name: string;
  current: string;
}

/** Whether a read is too large to be looked at. Its parts are texts, or lists of records that hold texts. */
export function isOversized(...parts: unknown[]): boolean {
  let chars = 0;
  for (const part of parts) {
    if (typeof part === 'string') chars += part.length;
    if (!Array.isArray(part)) continue;
    if (part.length > MAX_NODES) return true;
    for (const item of part) {
      if (isRecord(item)) for (const field in item) chars += textOf(item[field]).length;
    }
  }
  return chars > MAX_CHARS;
}

export function macNodesOf(reported: unknown): MacNode[] {
  return withSubtreeEnds(
    recordsOf(reported).map((node) => ({
      role: textOf(node.role),
      title: textOf(node.title),
      desc: textOf(node.desc),
      value: textOf(node.value),
      current: textOf(node.current),
      depth: depthOf(node.depth),
      subtreeEnd: 0,
    })),
  );
}

export function winNodesOf(reported: unknown): WinNode[] {
  return withSubtreeEnds(
    recordsOf(reported).map(({ t, n, c, r, d }) => ({
      type: textOf(t),
      name: textOf(n),
      className: textOf(c),
      role: textOf(r),
      depth: depthOf(d),
      subtreeEnd: 0,
    })),
  );
}

export function winControlsOf(reported: unknown): WinControl[] {
  return recordsOf(reported).map(({ type, name, current }) => ({
    type: textOf(type),
    name: textOf(name),
    current: textOf(current),
  }));
}

function depthOf(value: unknown): number {
  return Number.isFinite(value) ? (value as number) : 0;
}

function withSubtreeEnds<Node extends Placed>(nodes: Node[]): Node[] {
  const open: Node[] = [];
  nodes.forEach((node, i) => {
    while (open.length > 0 && open[open.length - 1].depth >= node.depth) open.pop()!.subtreeEnd = i;
    open.push(node);
  });
  for (const node of open) node.subtreeEnd = nodes.length;
  return nodes;
}

/** A run of a tree's nodes, by index. */
export interface Range {
  from: number;
  to: number;
}

export function wholeOf(nodes: readonly Placed[]): Range {
  return { from: 0, to: nodes.length };
}

/** The descendants of the node at an index. */
export function inside(nodes: readonly Placed[], index: number): Range {
  return { from: index + 1, to: nodes[index].subtreeEnd };
}

/** The descendants of the first node that fits, or null without one. */
export function insideFirst<Node extends Placed>(
  nodes: readonly Node[],
  fits: (node: Node) => boolean,
): Range | null {
  const index = nodes.findIndex(fits);
  return index < 0 ? null : inside(nodes, index);
}

/** The nodes around one, outermost first. */
export function ancestors<Node extends Placed>(nodes: readonly Node[], index: number): Node[] {
  return nodes.slice(0, index).filter((node) => node.subtreeEnd > index);
}

export function nodesIn<Node>(nodes: readonly Node[], { from, to }: Range): Node[] {
  return nodes.slice(from, to);
}

/** What a visit answers to leave out the node's descendants. */
export const SKIP = true;

/** Visits a range front to back. */
export function walk<Node extends Placed>(
  nodes: readonly Node[],
  { from, to }: Range,
  visit: (node: Node, index: number) => unknown,
): void {
  for (let i = from; i < to; ) i = visit(nodes[i], i) === SKIP ? nodes[i].subtreeEnd : i + 1;
}

/** The outermost nodes of a range that fit, each with its descendants. Nothing is sought inside a `closed` node. */
export function outermost<Node extends Placed>(
  nodes: readonly Node[],
  range: Range,
  fits: (node: Node) => boolean,
  closed: (node: Node) => boolean = () => false,
): { node: Node; within: Range }[] {
  const found: { node: Node; within: Range }[] = [];
  walk(nodes, range, (node, i) => {
    if (closed(node)) return SKIP;
    if (!fits(node)) return;
    found.push({ node, within: inside(nodes, i) });
    return SKIP;
  });
  return found;
}

/** The lines that a harvest has of these nodes. */
export function harvestLinesOf(nodes: readonly WinNode[]): Set<string> {
  return new Set(nodes.flatMap(({ name }) => linesIn(name)));
}

/** A text pattern ends its lines with a carriage return alone. */
export function linesIn(text: string): string[] {
  return text.split(/[\r\n]+/).map(oneLine);
}

/** A box that the person types into: what stands there was not sent yet. */
export function isEditBox(node: WinNode): boolean {
  return node.type === 'Edit';
}

/**
 * The nodes before one, nearest first, as far as its row reaches: a header keeps its title and its menus in
 * neighbouring groups, so the row includes the level of those groups.
 */
export function rowBefore(nodes: readonly MacNode[], index: number): MacNode[] {
  const before = nodes.slice(0, index);
  const start = before.findLastIndex((node) => node.depth < nodes[index].depth - 1) + 1;
  return before.slice(start).reverse();
}
