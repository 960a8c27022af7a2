import { z } from 'zod';
import type { Backend } from '../backend.ts';

const Question = z.object({
  appName: z.string().min(1),
  windowTitle: z.string().default(''),
  subjectiveBlockList: z.array(z.string()).default([]),
});

interface Judgement {
  label: 'focus' | 'distract' | 'depends';
  confidence: number;
  reason: string;
}

/**
 * Kinds of applications. `inRule` finds the kind in a person's rule, `apps` in an application's name. A pastime is a
 * distraction even without a rule.
 */
const KINDS: readonly { purpose: string; inRule: RegExp; apps: RegExp; isPastime?: true }[] = [
  {
    purpose: 'for playing games',
    inRule: /\b(games?|gaming)\b/i,
    apps: /^(steam|steamwebhelper|epic ?games ?launcher|battle\.net|minecraft|roblox\w*|league of legends|fortnite|solitaire|chess|xbox)$/i,
    isPastime: true,
  },
  {
    purpose: 'for watching films and shows',
    inRule: /\b(videos?|streaming|streams|movies|films|shows|tv|entertainment)\b(?! (games?|calls?))/i,
    apps: /^(netflix|youtube|twitch|tv|prime video|disney\+|hulu|plex)$/i,
    isPastime: true,
  },
  {
    purpose: 'a social feed',
    inRule: /\b(social|feeds?|memes|doomscrolling)\b/i,
    apps: /^(tiktok|instagram|facebook|x|twitter|reddit|threads|pinterest|snapchat)$/i,
    isPastime: true,
  },
  {
    purpose: 'for chatting',
    inRule: /\b(chats?|chatting|messaging|messengers?)\b/i,
    apps: /^(discord|whatsapp|telegram|signal|messages|messenger)$/i,
  },
  {
    purpose: 'for music',
    inRule: /\b(music|podcasts?)\b/i,
    apps: /^(spotify|music|podcasts|tidal|deezer)$/i,
  },
  { purpose: 'for reading news', inRule: /\bnews\b/i, apps: /^(news|feedly|flipboard)$/i },
];

/** Tools for work. What their window titles mention, such as football, doesn't make them a distraction. */
const WORK_TOOLS =
  /^(code|visual studio code|cursor|xcode|zed|intellij idea|webstorm|pycharm|terminal|iterm2|figma|slack|mail|zoom(\.us)?|(microsoft )?(outlook|excel|word|powerpoint|teams)|winword|powerpnt|notion)$/i;

const FILLERS = new Set('a about all an and any anything app apps for in no of on or the to with'.split(' '));

const wordsOf = (text: string) =>
  (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [])
    .filter((word) => !FILLERS.has(word))
    .map((word) => word.replace(/(?<=...)s$/, ''));

/** Whether most of the rule's words are in the text. One word of "fantasy football scores" would not be enough. */
function describes(rule: string, text: string): boolean {
  const [wanted, shown] = [wordsOf(rule), new Set(wordsOf(text))];
  return wanted.filter((word) => shown.has(word)).length > wanted.length / 2;
}

/** The reason is logged and stored with the block, so it never quotes the window's title. */
export function judgeApp({ appName, windowTitle, subjectiveBlockList }: z.infer<typeof Question>): Judgement {
  const kind = KINDS.find(({ apps }) => apps.test(appName));
  const isWorkTool = WORK_TOOLS.test(appName);
  const named = subjectiveBlockList.find((rule) => describes(rule, appName) || kind?.inRule.test(rule));
  if (named)
    return { label: 'distract', confidence: 0.95, reason: `${appName} falls under your rule “${named}”.` };
  if (isWorkTool) return { label: 'focus', confidence: 0.95, reason: `${appName} is a tool for work.` };

  const shown = subjectiveBlockList.find((rule) => describes(rule, windowTitle));
  if (shown) {
    return {
      label: 'distract',
      confidence: 0.7,
      reason: `What ${appName} shows falls under your rule “${shown}”.`,
    };
  }
  if (kind?.isPastime)
    return { label: 'distract', confidence: 0.85, reason: `${appName} is ${kind.purpose}.` };
  if (kind)
    return { label: 'depends', confidence: 0.5, reason: `${appName} is ${kind.purpose}, which may be work.` };
  return { label: 'focus', confidence: 0.5, reason: `Nothing marks ${appName} as a distraction.` };
}

/** Judges whether an application is a distraction, by plain rules in place of a model. */
export function classifyAppEndpoints(backend: Backend): void {
  backend.edgeFunction('classify-app-text', Question, (_caller, question) => judgeApp(question));
}
