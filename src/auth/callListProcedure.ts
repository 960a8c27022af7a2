import { appConfig } from '../utils/appConfig.ts';
import { readJsonList } from '../utils/readJsonList.ts';
import { fetchSigned, REQUEST_LIMIT_MS } from './supabaseClient.ts';

/**
 * The data client's `rpc`, for a list of many megabytes: it is read as it arrives, and the time limit counts from the
 * last byte, so that a slow line still gets to its end. A refusal fails with its code.
 */
export async function callListProcedure(name: string, parameters: object, token: string): Promise<unknown[]> {
  const silence = new AbortController();
  const limit = setTimeout(() => silence.abort(), REQUEST_LIMIT_MS).unref();
  async function* chunksOf({ body }: Response) {
    for await (const chunk of (body ?? []) as AsyncIterable<Uint8Array>) {
      limit.refresh();
      yield chunk;
    }
  }
  try {
    const response = await fetchSigned(`${appConfig.supabaseUrl}/rest/v1/rpc/${name}`, {
      method: 'POST',
      headers: {
        apikey: appConfig.supabaseAnonKey,
        Authorization: `Bearer ${token}`,
        'Content-Type': 'application/json',
      },
      body: JSON.stringify(parameters),
      signal: silence.signal,
    });
    if (!response.ok) throw new Error((await response.json()).message);
    return await readJsonList(chunksOf(response));
  } finally {
    clearTimeout(limit);
  }
}
