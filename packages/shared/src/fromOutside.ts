/** For values from another program or computer, which may have any form, whatever their type declares. */

/** An object with named members: not null, and no list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** An object's members; none for anything else. */
export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

export function listOf<Item>(value: readonly Item[] | null | undefined): Item[];
export function listOf(value: unknown): unknown[];
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export const recordsOf = (value: unknown): Record<string, unknown>[] => listOf(value).filter(isRecord);

export const textOr = <Otherwise>(value: unknown, otherwise: Otherwise): string | Otherwise =>
  typeof value === 'string' ? value : otherwise;

export const textOf = (value: unknown): string => textOr(value, '');

export const trimmedTextOf = (value: unknown): string => textOf(value).trim();
