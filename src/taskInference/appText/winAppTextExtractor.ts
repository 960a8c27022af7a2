/**
 * Windows: from a UI Automation read of a window to its text. The text is the add-on's flat harvest, whatever the
 * application; titles, lines and names come from its controls and its tree. Pure.
 */

import { isRecord, oneLine, textOf } from '@workmosaic/shared';
import type { UiaReadOptions } from '../../sensing/index.ts';
import { scrub } from '../textScrub.ts';
import type { ReadLine } from '../typedLines/index.ts';
import { chatgptLinesFromTree } from './apps/chatgpt.ts';
import {
  chatgptControlsConvoMismatch,
  chatgptControlsViewTitleable,
  mineChatGPTConvoTitleFromControls,
} from './apps/chatgptTitle.ts';
import { claudeTurnsFromTree } from './apps/claude.ts';
import {
  claudeControlsConvoMismatch,
  claudeControlsViewTitleable,
  mineClaudeTitleFromControls,
} from './apps/claudeTitle.ts';
import { discordLinesFromTree, discordSelfFromTree } from './apps/discord.ts';
import { obsidianLinesFromTree } from './apps/obsidian.ts';
import { slackLinesFromTree, slackSelfFromTree } from './apps/slack.ts';
import { authorOf, degraded, type ExtractResult } from './extractResult.ts';
import { capHead, dropEchoes, packHarvest } from './packing.ts';
import type { TurnLine } from './senderTurns.ts';
import { isOversized, type WinControl, type WinNode, winControlsOf, winNodesOf } from './windowTree.ts';

interface WinApp {
  /** How the add-on finds and harvests the window, where that is not its default. */
  read?: Pick<UiaReadOptions, 'discovery' | 'harvest' | 'scope' | 'mineConvo'>;
  title?: {
    mine(controls: readonly WinControl[]): string | null;
    /** The rest of the view contradicts the title. */
    mismatch(controls: readonly WinControl[], title: string): boolean;
    /** The view is one that always has a title. */
    titleable(controls: readonly WinControl[], text: string): boolean;
  };
  lines?: { rule(nodes: readonly WinNode[]): readonly (string | TurnLine)[] | null; authored: boolean };
  self?: { app: string; mine(nodes: readonly WinNode[]): string | null };
}

/** By the program's whole name in lower case: one that only contains a key, a browser say, is never read. */
const WIN_APP_KEYS: ReadonlyMap<string, WinApp> = new Map(
  Object.entries<WinApp>({
    slack: {
      lines: { rule: slackLinesFromTree, authored: true },
      self: { app: 'Slack', mine: slackSelfFromTree },
    },
    discord: {
      lines: { rule: discordLinesFromTree, authored: true },
      self: { app: 'Discord', mine: discordSelfFromTree },
    },
    notion: {},
    obsidian: { lines: { rule: obsidianLinesFromTree, authored: false } },
    claude: {
      title: {
        mine: mineClaudeTitleFromControls,
        mismatch: claudeControlsConvoMismatch,
        titleable: claudeControlsViewTitleable,
      },
      lines: { rule: claudeTurnsFromTree, authored: true },
    },
    chatgpt: {
      title: {
        mine: mineChatGPTConvoTitleFromControls,
        mismatch: chatgptControlsConvoMismatch,
        titleable: chatgptControlsViewTitleable,
      },
      lines: { rule: chatgptLinesFromTree, authored: true },
    },
    // The scope keeps the previews of other conversations out.
    'whatsapp.root': { read: { discovery: 'webview2', scope: 'active-convo', mineConvo: true } },
    onenote: { read: { discovery: 'app-window', harvest: 'textpattern' } },
    // The new Outlook
    olk: {},
  }),
);

const FAILURE_REASONS: ReadonlyMap<string, string> = new Map([
  ['pid-mismatch', 'not_in_front'],
  ['no-foreground-window', 'not_in_front'],
  ['busy', 'reader_busy'],
  ['no-webview', 'no_webview'],
  ['no-webview-window', 'no_webview_window'],
]);

function winAppConfig(appName: unknown): WinApp | undefined {
  return WIN_APP_KEYS.get(textOf(appName).toLowerCase());
}

export function hasWinExtractor(appName: unknown): boolean {
  return winAppConfig(appName) !== undefined;
}

/** The key of an application whose lines name their senders. */
export function winAuthoredKeyOf(appName: string): string | null {
  return winAppConfig(appName)?.lines?.authored ? appName.toLowerCase() : null;
}

/** How the add-on has to read an application; undefined where its defaults fit. */
export function winReadOpts(appName: string): UiaReadOptions | undefined {
  const app = winAppConfig(appName);
  const options: UiaReadOptions = {
    ...app?.read,
    ...(app?.title && { emitControls: true }),
    ...(app?.lines && { emitTree: true }),
  };
  return Object.keys(options).length > 0 ? options : undefined;
}

export function extractFromText(read: unknown, appName: string): ExtractResult {
  if (!isRecord(read)) return degraded('read_failed');
  if (read.ok !== true || typeof read.text !== 'string')
    return degraded(readFailureReason(textOf(read.error)));
  const app = winAppConfig(appName);
  if (!app) return degraded('unknown_app');
  if (isOversized(read.text, read.tree, read.controls, read.title, read.convo)) return degraded('too_large');

  const tree = winNodesOf(read.tree);
  const name = app.self?.mine(tree);
  const self = app.self && name ? { self: { app: app.self.app, name } } : {};
  const text = packHarvest(coalesceFragments(splitLines(read.text)));
  if (text === null) return degraded('thin_text', self);

  const { title, mines, isContradicted } = conversationOf(app, read, read.text);
  // A tree with holes in it would make known lines look new.
  const isWhole = Array.isArray(read.tree) && read.tree.length === tree.length;
  const lines = isWhole ? linesFromTree(app, tree) : [];
  return {
    text,
    degraded: false,
    convo: title && !isAppNameToken(title, appName) ? capHead(scrub(title)) : null,
    meta: {
      discovery: app.read?.discovery ?? 'render-child',
      harvest: app.read?.harvest ?? 'names',
      ...(isContradicted && { convo_mismatch: true }),
    },
    mines,
    ...(lines.length > 0 && { lines }),
    ...self,
  };
}

function readFailureReason(error: string): string {
  if (error.startsWith('scope-refused:')) return error.replaceAll('-', '_');
  return FAILURE_REASONS.get(error) ?? 'read_failed';
}

/** A text pattern ends its lines with a carriage return alone. */
function splitLines(text: string): string[] {
  return dropEchoes(text.split(/[\r\n]+/).map(oneLine));
}

/** Some applications expose an element for each word. */
function coalesceFragments(pieces: readonly string[]): string[] {
  const isWord = (piece: string | undefined) => piece?.includes(' ') === false;
  const lines: string[] = [];
  pieces.forEach((piece, i) => {
    if (isWord(piece) && isWord(pieces[i - 1])) lines[lines.length - 1] += ` ${piece}`;
    else lines.push(piece);
  });
  return lines;
}

function conversationOf(app: WinApp, read: Record<string, unknown>, text: string) {
  if (app.title) {
    const controls = winControlsOf(read.controls);
    const title = app.title.mine(controls) ?? '';
    const mines = title !== '' || app.title.titleable(controls, text);
    return { title, mines, isContradicted: app.title.mismatch(controls, title) };
  }
  if (!app.read?.mineConvo) return { title: '', mines: false, isContradicted: false };
  const isContradicted = isRecord(read.diag) && read.diag.convoMismatch === true;
  return { title: textOf(read.convo).trim(), mines: true, isContradicted };
}

/** "WhatsApp" names the program "WhatsApp.Root" too. */
function isAppNameToken(title: string, appName: string): boolean {
  return `${appName.toLowerCase()}.`.startsWith(`${title.toLowerCase()}.`);
}

function linesFromTree({ lines }: WinApp, tree: readonly WinNode[]): ReadLine[] {
  return (lines?.rule(tree) ?? []).map((entry) => {
    const { text, seq }: TurnLine = typeof entry === 'string' ? { text: entry } : entry;
    return { text, author: lines?.authored ? authorOf(text) : null, ...(seq !== undefined && { seq }) };
  });
}
