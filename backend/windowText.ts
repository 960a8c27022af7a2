/** Reads the text that the program sends of a window or page: what it showed, and what the person typed there. */

const SEPARATOR = '  ·  ';
/** A line that the person typed, perhaps after the name of the button that sent it, as in `you: Send "Hello"`. */
const TYPED = /^you: (?:[^"]{1,40} ("(?:[^"\\]|\\.)*")|(.*))$/;
const OWN_TURN = /^You: /;
const SENDER = /^[^:]{1,40}: /;

export interface WindowText {
  /** What the person wrote, oldest first. */
  typed: string[];
  /** The window's other lines, without the names of their senders. */
  shown: string[];
}

/** Null for a visit that carries no more than its application and title. */
export function windowTextOf(text: string | undefined, app: string): WindowText | null {
  const lines = (text ?? '')
    .split('\n')
    .filter((line) => line && line !== app && !line.startsWith(`${app} — `))
    .flatMap((line) => (TYPED.test(line) ? line : line.split(SEPARATOR)));
  if (lines.length === 0) return null;
  const typed = lines.flatMap(typedText);
  // The messages of an AI chat come newest first.
  const ownTurns = lines.filter((line) => OWN_TURN.test(line)).reverse();
  const withoutSender = (line: string) => line.replace(SENDER, '');
  return {
    typed: typed.length > 0 ? typed : ownTurns.map(withoutSender),
    shown: lines.filter((line) => !TYPED.test(line)).map(withoutSender),
  };
}

/** The person's words, else the window's, in the form of an agent's prompts: the newest first. */
export function asPrompts({ typed, shown }: WindowText): string {
  return (typed.length > 0 ? typed : shown).toReversed().join(SEPARATOR);
}

function typedText(line: string): string[] {
  const [, quoted, plain] = TYPED.exec(line) ?? [];
  if (quoted) return [quoted.slice(1, -1).replace(/\\(.)/g, '$1')];
  return plain ? [plain] : [];
}
