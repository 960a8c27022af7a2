import { listOf, parseJson, recordsOf, textOf } from '@workmosaic/shared';

/** An SQL condition, for days on which the person has named a stretch of several tasks. */
export const HAS_NAMED_STRETCH = `edits LIKE '%"userNamed":true%'`;

/** The names that the person gave to a day's stretches, by the ids of their blocks. */
export function namesOfBlocks(edits: unknown): Map<string, string> {
  const groups = recordsOf(parseJson(edits)).filter(({ userNamed }) => userNamed === true);
  return new Map(
    groups.flatMap(({ name, rowIds }) => listOf(rowIds).map((id) => [String(id), textOf(name)] as const)),
  );
}
