/** Reads what may be missing or broken: a file, a table of a later version, a service that isn't up yet. */
export function orElse<Value, const Otherwise>(read: () => Value, otherwise: Otherwise): Value | Otherwise {
  try {
    return read();
  } catch {
    return otherwise;
  }
}
