/** What the three readers of windows answer on the scripted desktop. */

import type { DesktopApplication, ScriptedDesktop } from '../scriptedDesktop.ts';
import { ax, axText, type Element, listOf, uia, uiaText, type View } from './elements.ts';
import { inGerman } from './german.ts';
import { playedAppOf } from './playedApps.ts';

const HUGE_NODES = 200_000;
const ACCOUNT = 'ada.lind';

export function walkWindow(desktop: ScriptedDesktop, pid: number) {
  const application = desktop.byPid(pid);
  if (!application) return { ok: false, title: '', nodes: [], textNodeCount: 0, error: 'no-focused-window' };
  const { title, text } = application;
  const content = playedAppOf(application).mac?.(viewOf(application)) ?? text.map(axText);
  const nodes = listOf(shownBy(application, [ax('Window', { title }, ...content)]), 'depth');
  const textNodeCount = nodes.filter(({ role }) => role === 'AXStaticText').length;
  const walk = { ok: true, title, nodes, textNodeCount, truncated: false, nodeCount: nodes.length };
  return answer(desktop, application, walk, 'nodes');
}

export interface ReadOptions {
  emitTree?: boolean;
  emitControls?: boolean;
  mineConvo?: boolean;
}

export function readWindow(desktop: ScriptedDesktop, pid: number, options: ReadOptions = {}) {
  const application = desktop.front;
  if (application?.pid !== pid) {
    return {
      ok: false,
      title: '',
      text: '',
      error: application ? 'pid-mismatch' : 'no-foreground-window',
      diag: {},
    };
  }
  const view = viewOf(application);
  const content = playedAppOf(application).win?.(view) ?? view.lines.map(uiaText);
  const window = shownBy(application, [uia('Document', {}, ...content)]);
  const tree = listOf(window, 'd');
  const named = tree.filter(({ n }) => n);
  const read = {
    ok: true,
    title: view.title,
    text: window.flatMap(harvest).join('\n'),
    diag: {},
    ...(options.emitTree && { tree }),
    ...(options.emitControls && { controls: named.map(({ t, n }) => ({ type: t, name: n })) }),
    ...(options.mineConvo && { convo: view.conversation }),
  };
  return answer(desktop, application, read, 'text');
}

/** Every text there is, also what is being typed. */
function harvest({ facts: { t, n }, children }: Element): string[] {
  return [...((t === 'Text' || t === 'Edit') && n ? [n] : []), ...children.flatMap(harvest)];
}

function shownBy({ isGerman }: DesktopApplication, window: Element[]): Element[] {
  return isGerman ? window.map(inGerman) : window;
}

/** The lines stand to the right of the sidebar, which has its entries on the same rows. */
export function recognizeWindow(desktop: ScriptedDesktop, pid: number) {
  const application = desktop.byPid(pid);
  const times = { captureMs: 0, ocrMs: 0 };
  if (!application) return { ok: false, title: '', observations: [], ...times, error: 'no-focused-window' };
  const { title, text, sidebar = [] } = application;
  const rows = Math.max(text.length, sidebar.length);
  const column = (lines: readonly string[], xMid: number) =>
    lines.map((line, row) => ({ text: line, confidence: 1, xMid, yMid: (row + 0.5) / rows }));
  const observations = [...column(sidebar, 0.1), ...column(text, 0.5)];
  return answer(desktop, application, { ok: true, title, observations, ...times }, 'observations');
}

function viewOf(application: DesktopApplication): View {
  const { title, text, conversation = '', account = ACCOUNT, thread = [], draft = '' } = application;
  return { title, conversation, account, lines: text, thread, draft };
}

/** Counts the read, and spoils its content as the application's fault would. */
function answer<Read>(
  desktop: ScriptedDesktop,
  application: DesktopApplication,
  read: Read,
  content: keyof Read,
) {
  const { name, timesRead = 0, readFault } = application;
  desktop.place({ name, timesRead: timesRead + 1 });
  const sound = read[content];
  switch (readFault) {
    case 'hangs':
      return new Promise<never>(() => {});
    case 'throws':
      throw new Error(`${name} does not answer`);
    case 'malformed':
      return { ...read, [content]: [null, 7, { depth: 'deep', text: {} }] };
    case 'huge':
      return {
        ...read,
        [content]: Array.isArray(sound)
          ? Array(HUGE_NODES).fill(sound.at(-1))
          : `${sound}\n`.repeat(HUGE_NODES),
      };
    default:
      return read;
  }
}
