/** What a store's writers answer: they report a failure, they never throw. */
export type WriteResult<Extra extends object = object> =
  ({ success: true; error?: undefined } & Extra) | { success: false; error: string };

/** What a store's readers answer. `data` is the reader's empty value whenever `error` is set. */
export interface ReadResult<Data> {
  data: Data;
  error: { message: string } | null;
}
