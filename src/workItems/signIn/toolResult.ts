import { cutText, isRecord, oneLine } from '@workmosaic/shared';

const DETAIL_CHARS = 300;

/** What a vendor's tool answered: a record, a list, a text that is no JSON, or null for nothing. */
export function parseToolResult(result: unknown): unknown {
  if (!isRecord(result)) return null;
  const texts = (Array.isArray(result.content) ? result.content : [])
    .filter((entry) => entry?.type === 'text')
    .map((entry) => entry.text);
  if (result.isError) {
    // A vendor's complaint can quote a ticket, so it is kept out of the message, which may be logged.
    const detail = cutText(oneLine(texts.join(' ')), DETAIL_CHARS);
    throw Object.assign(new Error('tool_error'), detail && { detail });
  }
  if (result.structuredContent && typeof result.structuredContent === 'object')
    return result.structuredContent;
  const text = texts.join('');
  try {
    return text === '' ? null : JSON.parse(text);
  } catch {
    return text;
  }
}
