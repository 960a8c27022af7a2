/** Windows as trees of elements, and the flat lists in which the add-ons report them. */

export interface Element {
  facts: Record<string, string>;
  children: Element[];
}

/** The content of a played window. */
export interface View {
  title: string;
  /** The open conversation, where the window's own title doesn't name it. */
  conversation: string;
  /** The person's name in this application. */
  account: string;
  lines: readonly string[];
  /** The lines of the thread that is open beside the conversation. */
  thread: readonly string[];
  /** Typed and not sent. */
  draft: string;
}

/** How one application builds its window on each system. */
export interface PlayedApp {
  /** `unread` counts what came in other conversations. */
  titleOf(conversation: string, unread: number): string;
  /** Its lines are prose, without senders. */
  isNote?: boolean;
  /** The name under which it answers. */
  assistant?: string;
  mac?(view: View): Element[];
  win?(view: View): Element[];
}

/** The person, in a window's lines. */
export const YOU = 'You';

export function ax(role: string, facts: Element['facts'] = {}, ...children: Element[]): Element {
  return { facts: { role: `AX${role}`, ...facts }, children };
}

export const axText = (value: string) => ax('StaticText', { value });

/** On a Mac a browser shows a button's text once more inside it. */
export const axButton = (title: string) => ax('Button', { title }, axText(title));

/** Screen readers hear another text than the one shown. */
export const axHeard = (desc: string, shown: string) => ax('Group', { desc }, axText(shown));

/** `n` is the name, `c` the class and `r` the web role. */
export function uia(type: string, facts: Element['facts'] = {}, ...children: Element[]): Element {
  return { facts: { t: type, n: '', ...facts }, children };
}

export const uiaText = (n: string) => uia('Text', { n });

/** Here a browser doesn't show it once more: screen readers would say it twice. */
export const uiaButton = (n: string, c = '') => uia('Button', { n, c });

export const uiaHeard = (n: string, shown: string) => uia('Group', { n, r: 'time' }, uiaText(shown));

/** As an add-on lists them: in document order, each with its depth under this name. */
export function listOf(
  elements: readonly Element[],
  depthName: 'depth' | 'd',
  depth = 0,
): Record<string, unknown>[] {
  // Objects made by a spread are many times slower to read than an add-on's.
  return elements.flatMap(({ facts, children }) => [
    Object.assign({ [depthName]: depth }, facts),
    ...listOf(children, depthName, depth + 1),
  ]);
}

export interface Message {
  sender: string;
  body: string;
}

/** Lines that read "Sender: text". One without a sender is the last sender's. */
export function messagesOf({ lines }: Pick<View, 'lines'>, yourName = YOU): Message[] {
  let sender = 'Somebody';
  return lines.map((line) => {
    const [, named = sender, body] = /^(?:([^:]{1,40}): )?(.*)$/s.exec(line)!;
    sender = named === YOU ? yourName : named;
    return { sender, body };
  });
}

/** What stands beside the content: enough for a built tree, and none of it the person's work. */
export const OTHER_PLACES = Array.from({ length: 20 }, (_, index) => `Elsewhere ${index + 1}`);
/** Real windows are never bare either. */
export const BANNER =
  'This is the very beginning. Whatever is written here stays in the history of this workspace.';
