import { type Element, listOf } from '../../../platform/workbench/playedWindows/elements.ts';
import { extractFromWalk } from '../appTextExtractor.ts';
import { extractFromText } from '../winAppTextExtractor.ts';

export {
  ax,
  axText,
  type Element,
  uia,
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
