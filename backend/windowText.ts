/** What was read from a window or typed on a page, as the program sends it. */

const SEPARATOR = '  ·  ';
/** A line typed since the last call, perhaps behind the button that sent it. */
const TYPED = /^you: (?:[^"]{1,40} ("(?:[^"\\]|\\.)*")|(.*))$/;
const OWN_TURN = /^You: /;
const SENDER = /^[^:]{1,40}: /;

export interface WindowText {
  /** What the person wrote, oldest first. */
  typed: string[];
  /** What else the window showed, without its senders. */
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
  // An assistant's window is sent newest turn first.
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
