/**
 * Leaves out of a list that fails as much as it can, so that the rest fails still. Ends with what it has after so many
 * tries.
 */
export async function smallestFailing<T>(
  failing: readonly T[],
  fails: (items: readonly T[]) => Promise<boolean>,
  tries: number,
): Promise<readonly T[]> {
  let kept = failing;
  for (let size = Math.ceil(kept.length / 2); size >= 1 && tries > 0; size = Math.floor(size / 2)) {
    for (let start = 0; start < kept.length && tries > 0; tries--) {
      const rest = [...kept.slice(0, start), ...kept.slice(start + size)];
      if (await fails(rest)) kept = rest;
      else start += size;
    }
  }
  return kept;
}
