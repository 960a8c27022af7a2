import { isFilledText, isRecord } from '@workmosaic/shared';
import { desktopApi } from '../desktopApi.ts';

const MOST_EARLIER_MESSAGES = 9;
export const SUPPORT_TIMEOUT_MS = 60_000;

/** Where a reply suggests to go. */
export interface Suggestion {
  path: string;
  tab?: string;
}

export interface Message {
  role: 'user' | 'assistant';
  content: string;
  navigate?: Suggestion;
}

const reply = (content: string, navigate?: Suggestion): Message => ({ role: 'assistant', content, navigate });
const filledText = (value: unknown) => (isFilledText(value) ? value : undefined);

function suggestionOf(navigate: unknown): Suggestion | undefined {
  if (!isRecord(navigate)) return undefined;
  const path = filledText(navigate.path);
  return path ? { path, tab: filledText(navigate.tab) } : undefined;
}

async function request(message: string, earlier: readonly Message[], signal: AbortSignal): Promise<Message> {
  const api = desktopApi();
  const token = (await api?.auth.getSession())?.access_token;
  if (!api || !token) return reply('Please sign in to use the assistant.');
  const conversationHistory = earlier
    .slice(-MOST_EARLIER_MESSAGES)
    .map(({ role, content }) => ({ role, content }));
  const response = await fetch(`${await api.getBackendUrl()}/functions/v1/chat-support`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: JSON.stringify({ message, conversationHistory }),
    signal,
  });
  const body = await response.json();
  // These are answered in the assistant's place, with a message for developers.
  const isAssistants = response.status !== 401 && response.status < 500;
  const content = isAssistants ? filledText(body?.message) : undefined;
  return reply(content ?? "Sorry, I couldn't process that.", suggestionOf(body?.navigate));
}

/** The assistant's reply, or one that says why there is none. Never fails, and always ends. */
export async function askSupport(message: string, earlier: readonly Message[]): Promise<Message> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), SUPPORT_TIMEOUT_MS);
  const givenUp = new Promise<never>((_, reject) => abort.signal.addEventListener('abort', reject));
  try {
    return await Promise.race([request(message, earlier, abort.signal), givenUp]);
  } catch {
    return reply("Sorry, I couldn't connect. Please try again.");
  } finally {
    clearTimeout(timer);
  }
}
