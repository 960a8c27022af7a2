import { type Element, listOf } from '../../../platform/workbench/playedWindows/elements.ts';
import { type Conversation, openConversation } from '../../../platform/workbench/playedWindows/playedApps.ts';
import { readWindow, walkWindow } from '../../../platform/workbench/playedWindows/windowReaders.ts';
import { type DesktopApplication, ScriptedDesktop } from '../../../platform/workbench/scriptedDesktop.ts';
import { extractFromWalk } from '../appTextExtractor.ts';
import { extractFromText, winReadOpts } from '../winAppTextExtractor.ts';

export {
  ax,
  axButton,
  axText,
  type Element,
  uia,
  uiaButton,
  uiaHeard,
  uiaText,
} from '../../../platform/workbench/playedWindows/elements.ts';

export const SECRET = `ghp_${'quokka'.repeat(6)}`;
/** Enough for a read not to be thin. */
export const PROSE = 'The quarterly plan names three goals, and the first of them is to ship the week view.';

export function aWalk(elements: Element[], more: object = {}) {
  const nodes = listOf(elements, 'depth');
  return { ok: true, title: '', nodes, textNodeCount: 20, ...more };
}

export function aRead(elements: Element[], more: object = {}) {
  return {
    ok: true,
    text: PROSE,
    tree: listOf(elements, 'd'),
    ...more,
  };
}

/** A name alone is a button's; "Group:Sidebar" gives a type, and a star marks the selected row. */
export function controlsOf(names: string[]) {
  return names.map((given) => {
    const [, star, type = 'Button', name] = /^(\*)?(?:(Group|ListItem|Text):)?(.*)$/.exec(given)!;
    return { type, name, current: star && 'page' };
  });
}

export const macLines = (app: string, elements: Element[], more?: object) =>
  extractFromWalk(aWalk(elements, more), app).lines?.map(({ text }) => text);

export const winLines = (app: string, elements: Element[]) =>
  extractFromText(aRead(elements), app).lines?.map(({ text }) => text);

/** What the program reads of a played application's window. */
export async function readPlayed(
  os: 'darwin' | 'win32',
  conversation: Conversation,
  facts: Partial<DesktopApplication> = {},
) {
  const desktop = new ScriptedDesktop(os);
  openConversation(desktop, conversation);
  const { pid } = desktop.place({ ...facts, name: conversation.app });
  return os === 'darwin'
    ? extractFromWalk(await walkWindow(desktop, pid), conversation.app)
    : extractFromText(await readWindow(desktop, pid, winReadOpts(conversation.app)), conversation.app);
}
