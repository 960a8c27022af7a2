/** Whether two names mean the same browser, loosely: "Opera" and "Opera GX", "chrome" and "Google Chrome". */
export function browserNamesMatch(a: unknown, b: unknown): boolean {
  const [first, second] = [a, b].map((name) => String(name ?? '').toLowerCase());
  if (first === '' || second === '') return false;
  return first.includes(second) || second.includes(first);
}
