/** Reads what may be missing: a file, a table of a later version, a store in the middle of its migration. */
export function orElse<Value>(fallback: Value, read: () => Value): Value {
  try {
    return read();
  } catch {
    return fallback;
  }
}
