import { LOCAL_BACKEND_ANON_KEY } from '@workmosaic/shared';
import { z } from 'zod';
import { type Backend, checked, Refusal } from '../backend.ts';
import { HELP_TOPICS, type HelpTopic } from '../helpTopics.ts';

const Question = z.object({
  message: z.string().trim().min(1),
  conversationHistory: z
    .array(z.object({ role: z.enum(['user', 'assistant']), content: z.string() }))
    .default([]),
});

const Category = z.object({ q: z.string().trim().min(1) });

const NO_TOPIC =
  "I don't know about that one. I can help with the **timeline**, **privacy**, **blocking**, **extensions**, **integrations**, **teams** and the **daily email**. For anything else, press **Bug Report** in the sidebar.";

const words = (text: string) => text.toLowerCase().match(/\p{L}+/gu) ?? [];

const POINTING_WORDS = new Set(words('it that this there them'));
const FILLER_WORDS = new Set(
  words(
    'and are can change could do does find how i is me off ok on open please set so the then to turn up what where',
  ),
);

/** "Where is that?" asks for more about the question before it; a word of its own makes it a new question. */
const isFollowUp = (text: string) =>
  words(text).some((word) => POINTING_WORDS.has(word)) &&
  words(text).every((word) => POINTING_WORDS.has(word) || FILLER_WORDS.has(word));

/** The topic with the most cues among the words of a text. */
function topicOf(text: string): HelpTopic | undefined {
  const asked = ` ${words(text).join(' ')}`;
  const scores = HELP_TOPICS.map(
    ({ cues }) => cues.split(' ').filter((cue) => asked.includes(` ${cue.replaceAll('-', ' ')}`)).length,
  );
  const best = Math.max(...scores);
  return best > 0 ? HELP_TOPICS[scores.indexOf(best)] : undefined;
}

/** A search for the category at the site that it names, else among films. */
function demoUrlOf(category: string): string {
  const query = encodeURIComponent(category);
  return /\breddit\b/i.test(category)
    ? `https://www.reddit.com/search/?q=${query}`
    : `https://www.youtube.com/results?search_query=${query}`;
}

/** The support assistant, which answers from a table of topics, and the page on which a block can be shown. */
export function supportEndpoints({ edgeFunction, http }: Backend): void {
  edgeFunction('chat-support', Question, (_caller, { message, conversationHistory }) => {
    const earlier = conversationHistory
      .filter(({ role }) => role === 'user')
      .map(({ content }) => topicOf(content));
    const topic = topicOf(message) ?? (isFollowUp(message) ? earlier.findLast(Boolean) : undefined);
    return { message: topic?.answer ?? NO_TOPIC, navigate: topic?.navigate };
  });

  http.get('/functions/v1/resolve-demo-url', (request, response) => {
    if (request.get('apikey') !== LOCAL_BACKEND_ANON_KEY) throw new Refusal(401, 'Invalid API key');
    response.json({ url: demoUrlOf(checked(Category, request.query).q) });
  });
}
