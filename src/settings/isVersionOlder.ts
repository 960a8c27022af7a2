const piecesOf = (version: string | null | undefined) =>
  (version ?? '').split('.').map((piece) => Number.parseInt(piece, 10));

/**
 * Whether version `a` precedes version `b`, both of three numbers. A missing or malformed `a` precedes every
 * valid version; nothing precedes a malformed `b`.
 */
export function isVersionOlder(a: string | null | undefined, b: string | null | undefined): boolean {
  const older = piecesOf(a);
  const newer = piecesOf(b);
  if (newer.some(Number.isNaN)) return false;
  if (older.length !== 3 || older.some(Number.isNaN)) return true;
  const differing = older.findIndex((piece, position) => piece !== newer[position]);
  return differing >= 0 && older[differing] < (newer[differing] ?? Number.NEGATIVE_INFINITY);
}
