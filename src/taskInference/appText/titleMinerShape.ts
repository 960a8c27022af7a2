/**
 * How the window of an AI chat application is built, for whoever mends the title rules after an update. A report
 * holds no content: static texts are never read, and a label appears as a known word's number or a short hash.
 */

import { createHash } from 'node:crypto';
import { isRecord, textOf } from '@workmosaic/shared';
import { CHATGPT } from './apps/chatgptAnchors.ts';
import { CLAUDE } from './apps/claudeAnchors.ts';
import { senderOf } from './senderTurns.ts';
import { type MacNode, macNodesOf, type WinControl, winControlsOf } from './windowTree.ts';

/** Walks in a row without a title that count as drift. */
export const TITLE_MISS_STREAK = 8;
export const REGION_MAX_NODES = 80;
/** How many entries of the region come before the header. */
export const REGION_LEAD = 12;
const NAMED_ROLES = 12;

/**
 * An entry's index is its id in reports, so entries are only ever added at the end. They are written out, not taken
 * from the anchors, which change. A blank at the end marks a prefix; a comma or a blank in front, a suffix.
 */
export const CHROME_VOCAB = [
  ...['Session actions', ', rename session', 'Primary pane', 'Chat messages', 'Chat actions'],
  ...['ChatGPT conversation actions', ' - Claude', 'Remote Control', 'Terminal', 'Diff'],
  ...['Changes', 'Browser', 'Move', 'More options for ', 'New session in '],
  ...['Tab Bar', 'Message actions', 'Message ', 'You said: ', 'Claude responded: '],
  ...['ChatGPT said: ', 'Hide sidebar', 'Open in main window', 'Keep window on top', 'Idle '],
  ...['Running ', 'Awaiting input ', 'Claude', 'Share', ', rename chat'],
  'Exit incognito',
] as const;
type ChromeWord = (typeof CHROME_VOCAB)[number];

type Miner = 'claude' | 'chatgpt';
/** Any one member of a group is enough. */
type Groups = readonly (readonly ChromeWord[])[];

export const EXPECTED_ANCHORS: Record<Miner, Record<'code' | 'chat' | 'shared', Groups>> = {
  claude: {
    code: [[', rename session', 'Session actions']],
    chat: [[' - Claude', ', rename chat']],
    shared: [['Chat messages']],
  },
  chatgpt: { code: [], chat: [['Chat actions', 'ChatGPT conversation actions']], shared: [] },
};
/** The words that show where the window's header is, the first choice first. */
const HEADER_PIVOTS: Record<Miner, Groups> = {
  claude: [['Primary pane'], [', rename session', 'Session actions']],
  chatgpt: [['Share'], ['ChatGPT conversation actions']],
};

const CHROME_ROLES: ReadonlySet<string> = new Set([
  ...['AXWebArea', 'AXPopUpButton', 'AXButton', 'AXCheckBox', 'AXHeading'],
  ...['AXToolbar', 'AXRadioButton', 'AXTab', 'AXMenuButton', 'AXTextField'],
]);
const REGION_LINE = /^[A-Za-z]{1,32}@\d{1,3}(?: [TDN]<(?:0|s|m|l|xl)>(?:K\d{1,3}|#[0-9a-f]{10}))?$/;
const ALL_SENDERS = [...CLAUDE.senders, ...CHATGPT.senders];
const LENGTH_BUCKETS = [
  [16, 's'],
  [128, 'm'],
  [1024, 'l'],
] as const;

interface Counters {
  articles?: number;
  headings: number;
  webareas?: number;
  text_nodes?: number;
  controls_mismatch?: boolean;
}

export interface TitleShapeReport extends Counters {
  view: 'incognito' | 'chat' | 'code' | 'launcher' | 'unknown';
  anchors: string[];
  missing: string[];
  counts: Record<string, number>;
  region: string[];
}

interface RegionEntry {
  role: string;
  depth: number;
  /** What the label is: a title, a description or a name. */
  attribute: 'T' | 'D' | 'N';
  label: string;
}

interface Seen {
  roles: string[];
  labels: string[];
  entries: RegionEntry[];
  counters: Counters;
}

/** Null for an application without title rules, and for a read without elements. */
export function titleShapeFromRaw(raw: unknown, appName: string): TitleShapeReport | null {
  if (!isRecord(raw)) return null;
  if (Array.isArray(raw.nodes)) return titleShapeReport(raw.nodes, appName);
  const mismatch = isRecord(raw.diag) && Boolean(raw.diag.convoMismatch);
  return titleShapeReportFromControls(raw.controls, appName, { mismatch, text: textOf(raw.text) });
}

function titleShapeReport(nodes: unknown[], appName: string): TitleShapeReport | null {
  const miner = appKeyOf(appName);
  return miner ? reportOf(miner, seenInWalk(macNodesOf(nodes))) : null;
}

function titleShapeReportFromControls(
  controls: unknown,
  appName: string,
  { mismatch, text }: { mismatch: boolean; text: string },
): TitleShapeReport | null {
  const miner = appKeyOf(appName);
  return miner && Array.isArray(controls)
    ? reportOf(miner, seenInControls(winControlsOf(controls), text, mismatch))
    : null;
}

function appKeyOf(appName: string): Miner | undefined {
  return (['chatgpt', 'claude'] as const).find((key) => appName.toLowerCase().includes(key));
}

function seenInWalk(nodes: readonly MacNode[]): Seen {
  const chrome = nodes.filter(({ role }) => role !== 'AXStaticText');
  const withRole = (wanted: string) => chrome.filter(({ role }) => role === wanted);
  return {
    roles: nodes.map(({ role }) => role),
    labels: chrome.flatMap(({ title, desc }) => [title, desc]),
    entries: chrome
      .filter(({ role, desc }) => CHROME_ROLES.has(role) || (role === 'AXGroup' && desc))
      .map(({ role, depth, title, desc }) => ({
        role,
        depth,
        attribute: title ? 'T' : 'D',
        label: title || desc,
      })),
    counters: {
      articles: withRole('AXGroup').filter(({ desc }) => CLAUDE.anyArticle.test(desc)).length,
      headings: withRole('AXHeading').length,
      webareas: withRole('AXWebArea').length,
      text_nodes: nodes.length - chrome.length,
    },
  };
}

function seenInControls(controls: readonly WinControl[], text: string, isMismatch: boolean): Seen {
  const inText = text.split(/[\r\n]/).filter((line) => senderOf(ALL_SENDERS, line.trimStart(), true));
  const inControls = controls.filter(
    ({ type, name }) => type === 'Text' && ALL_SENDERS.some(([heading]) => name.startsWith(`${heading} `)),
  );
  return {
    roles: controls.map(({ type }) => type),
    labels: controls.map(({ name }) => name),
    entries: controls
      .filter(({ type }) => type !== 'Text')
      .map(({ type, name }) => ({ role: type, depth: 0, attribute: 'N', label: name })),
    counters: { headings: inText.length + inControls.length, controls_mismatch: isMismatch },
  };
}

function reportOf(miner: Miner, { roles, labels, entries, counters }: Seen): TitleShapeReport {
  const present = new Set([...new Set(labels)].map(chromeWordOf));
  const isPresent = (group: readonly ChromeWord[]) => group.some((word) => present.has(word));
  const { code, chat, shared } = EXPECTED_ANCHORS[miner];
  const viewOf = (): TitleShapeReport['view'] => {
    if (miner === 'claude' && present.has('Exit incognito')) return 'incognito';
    if (chat.some(isPresent)) return 'chat';
    if (code.some(isPresent)) return 'code';
    const showsConversation = miner === 'claude' ? shared.some(isPresent) : counters.headings > 0;
    return showsConversation ? 'unknown' : 'launcher';
  };
  const view = viewOf();
  const all = [...code, ...chat, ...shared];
  const expected = {
    incognito: [],
    code: [...code, ...shared],
    chat: [...chat, ...shared],
    launcher: all,
    unknown: all,
  };
  return {
    view,
    anchors: CHROME_VOCAB.filter((word) => present.has(word)).map(wireId),
    missing: expected[view].filter((group) => !isPresent(group)).map((group) => group.map(wireId).join('|')),
    counts: topCounts(roles),
    ...counters,
    region: pickRegion(entries, headerPivot(miner, entries)).map(regionLine),
  };
}

const VOCAB_TESTS = CHROME_VOCAB.map((word): ((label: string) => boolean) => {
  if (word.endsWith(' ')) return (label) => label.startsWith(word);
  return /^[, ]/.test(word) ? (label) => label.endsWith(word) : (label) => label === word;
});

export function vocabId(label: string): number | null {
  const id = VOCAB_TESTS.findIndex((matches) => matches(label));
  return id < 0 ? null : id;
}

function chromeWordOf(label: string): ChromeWord | null {
  const id = vocabId(label);
  return id === null ? null : CHROME_VOCAB[id];
}

/** How a report writes a known word. */
function wireId(word: ChromeWord): string {
  return `K${CHROME_VOCAB.indexOf(word)}`;
}

/** A role is the application's to choose, so only a plain word is passed on. */
function safeRole(role: string): string {
  return /^[A-Za-z]{1,32}$/.test(role) ? role : 'other';
}

function topCounts(roles: readonly string[]): Record<string, number> {
  const counts = new Map<string, number>();
  for (const role of roles.map(safeRole)) counts.set(role, (counts.get(role) ?? 0) + 1);
  const ranked = [...counts].sort(([, a], [, b]) => b - a);
  const top = new Map(ranked.slice(0, NAMED_ROLES));
  for (const [, count] of ranked.slice(NAMED_ROLES)) top.set('other', (top.get('other') ?? 0) + count);
  return Object.fromEntries(top);
}

function headerPivot(miner: Miner, entries: readonly RegionEntry[]): number {
  const words = entries.map(({ label }) => chromeWordOf(label));
  for (const group of HEADER_PIVOTS[miner]) {
    const pivot = words.findIndex((word) => word !== null && group.includes(word));
    if (pivot >= 0) return pivot;
  }
  return 0;
}

function pickRegion(entries: readonly RegionEntry[], pivot: number): RegionEntry[] {
  const start = Math.max(0, Math.min(pivot - REGION_LEAD, entries.length - REGION_MAX_NODES));
  return entries.slice(start, start + REGION_MAX_NODES);
}

function regionLine({ role, depth, attribute, label }: RegionEntry): string {
  const place = `${safeRole(role)}@${Math.min(999, Math.max(0, Math.trunc(depth)))}`;
  if (!label) return place;
  const bucket = LENGTH_BUCKETS.find(([longest]) => label.length <= longest)?.[1] ?? 'xl';
  const word = chromeWordOf(label);
  return `${place} ${attribute}<${bucket}>${word === null ? `#${hash10(label)}` : wireId(word)}`;
}

/** Lets whoever receives a line of a region make sure that it holds no content. */
export function isRegionString(line: unknown): boolean {
  return typeof line === 'string' && REGION_LINE.test(line);
}

function hash10(text: string): string {
  return createHash('sha1').update(text).digest('hex').slice(0, 10);
}
