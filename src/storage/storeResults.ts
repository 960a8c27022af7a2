/** What a store's writers answer: they report a failure, they never throw. */
export type WriteResult<Extra extends object = object> =
  ({ success: true; error?: undefined } & Extra) | { success: false; error: string };

/** What a store's readers answer. `data` is the reader's empty value whenever `error` is set. */
export interface ReadResult<Data> {
  data: Data;
  error: { message: string } | null;
}

/** The value of a JSON text, or null when it is empty or damaged. */
export function parseJson(text: unknown): unknown {
  if (typeof text !== 'string' || text === '') return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
