/** Who wrote a line. */

/** What applications and extensions call the person. */
const SELF_TOKENS: ReadonlySet<string> = new Set(['you', 'you said', 'user']);

/** The test whether a sender token is the person's, whose names are given as applications show them. */
export function selfMatcher(selfNames: readonly string[] = []): (token: unknown) => boolean {
  const names = selfNames.map(normalize).filter(Boolean);
  const isSelf = (sender: string) =>
    SELF_TOKENS.has(sender) ||
    names.some((name) => sender === name || sender.startsWith(`${name} replying to `));
  const answers = new Map<string, boolean>();
  return (token) => {
    if (typeof token !== 'string') return false;
    let answer = answers.get(token);
    if (answer === undefined) {
      answer = isSelf(normalize(token));
      answers.set(token, answer);
    }
    return answer;
  };
}

function normalize(name: string): string {
  return name.trim().replace(/:$/, '').toLowerCase();
}

/** A native line without the sender in front of it. An extension's bare token never stands in the text. */
export function stripPrefix(text: string, author: string | null | undefined): string {
  return (author?.endsWith(':') && text.startsWith(author) ? text.slice(author.length) : text).trim();
}
