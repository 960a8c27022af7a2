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

/** `called` finds a kind in a person's rule, `apps` in an application's name. Pastimes need no rule. */
const KINDS: readonly { is: string; called: RegExp; apps: RegExp; isPastime?: true }[] = [
  {
    is: 'for playing games',
    called: /\b(games?|gaming)\b/i,
    apps: /^(steam|steamwebhelper|epic ?games ?launcher|battle\.net|minecraft|roblox\w*|league of legends|fortnite|solitaire|chess|xbox)$/i,
    isPastime: true,
  },
  {
    is: 'for watching films and shows',
    called: /\b(videos?|streaming|streams|movies|films|shows|tv|entertainment)\b(?! (games?|calls?))/i,
    apps: /^(netflix|youtube|twitch|tv|prime video|disney\+|hulu|plex)$/i,
    isPastime: true,
  },
  {
    is: 'a social feed',
    called: /\b(social|feeds?|memes|doomscrolling)\b/i,
    apps: /^(tiktok|instagram|facebook|x|twitter|reddit|threads|pinterest|snapchat)$/i,
    isPastime: true,
  },
  {
    is: 'for chatting',
    called: /\b(chats?|chatting|messaging|messengers?)\b/i,
    apps: /^(discord|whatsapp|telegram|signal|messages|messenger)$/i,
  },
  { is: 'for music', called: /\b(music|podcasts?)\b/i, apps: /^(spotify|music|podcasts|tidal|deezer)$/i },
  { is: 'for reading news', called: /\bnews\b/i, apps: /^(news|feedly|flipboard)$/i },
];

/** A title in these names the work, even when the work is about football. */
const WORK_TOOLS =
  /^(code|visual studio code|cursor|xcode|zed|intellij idea|webstorm|pycharm|terminal|iterm2|figma|slack|mail|zoom(\.us)?|(microsoft )?(outlook|excel|word|powerpoint|teams)|winword|powerpnt|notion)$/i;

const FILLERS = new Set('a about all an and any anything app apps for in no of on or the to with'.split(' '));

const wordsOf = (text: string) =>
  (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [])
    .filter((word) => !FILLERS.has(word))
    .map((word) => word.replace(/(?<=...)s$/, ''));

/** Most of the rule's words must stand in the text: one of "fantasy football scores" says nothing. */
function describes(rule: string, text: string): boolean {
  const [wanted, shown] = [wordsOf(rule), new Set(wordsOf(text))];
  return wanted.filter((word) => shown.has(word)).length > wanted.length / 2;
}

/** The reason is logged and stored with the block, so it never quotes the window's title. */
export function judgeApp({ appName, windowTitle, subjectiveBlockList }: z.infer<typeof Question>): Judgement {
  const kind = KINDS.find(({ apps }) => apps.test(appName));
  const isWorkTool = WORK_TOOLS.test(appName);
  const named = subjectiveBlockList.find((rule) => describes(rule, appName) || kind?.called.test(rule));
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
  if (kind?.isPastime) return { label: 'distract', confidence: 0.85, reason: `${appName} is ${kind.is}.` };
  if (kind)
    return { label: 'depends', confidence: 0.5, reason: `${appName} is ${kind.is}, which may be work.` };
  return { label: 'focus', confidence: 0.5, reason: `Nothing marks ${appName} as a distraction.` };
}

/** The judge of applications, by plain rules in place of a model. */
export function classifyAppEndpoints(backend: Backend): void {
  backend.edgeFunction('classify-app-text', Question, (_caller, question) => judgeApp(question));
}
