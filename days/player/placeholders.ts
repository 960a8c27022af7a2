import { isRecord } from '@workmosaic/shared';

/**
 * A recording can't know today's date or an id that the program will give out. A text such as "$team.teams.0.id"
 * stands for that member of the value named "team"; one that names no known value stays as it is.
 */
export function fillIn<Value>(value: Value, known: Readonly<Record<string, unknown>>): Value {
  if (Array.isArray(value)) return value.map((each) => fillIn(each, known)) as Value;
  if (isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([key, each]) => [key, fillIn(each, known)]),
    ) as Value;
  }
  if (typeof value !== 'string' || !value.startsWith('$')) return value;
  const path = value.slice(1).split('.');
  if (!Object.hasOwn(known, path[0])) return value;
  const found = path.reduce<unknown>((within, key) => (within as typeof known | undefined)?.[key], known);
  if (found === undefined) throw new Error(`${value} is not in ${JSON.stringify(known[path[0]])}`);
  return found as Value;
}
