import { cutText, withoutWww } from '@workmosaic/shared';
import { z } from 'zod';
import { asPrompts, windowTextOf } from './windowText.ts';

/**
 * What the program sends about one visit, or about one call with everything shown during it.
 * A malformed detail is dropped and not refused: the program would send the visit again with every later batch, so that
 * no visit would ever get a name.
 */
export const Artifact = z.object({
  span_id: z.string(),
  app: z.string().optional().catch(undefined),
  title: z.string().optional().catch(undefined),
  url: z.string().optional().catch(undefined),
  surface_text: z.string().optional().catch(undefined),
  call: z.boolean().optional().catch(undefined),
  active_seconds: z.number().optional().catch(undefined),
});
export type Artifact = z.infer<typeof Artifact>;

/** What a visit was about, and the names that a task of it may have. */
export interface Subject {
  /** Names this very piece of work: a document, a project, a meeting. */
  own: string | null;
  /** Names the kind of work, the same on every visit to the place. */
  general: string;
  /** Whether the visit may start a task under its own name. It may join a running one in any case. */
  startsOwn: boolean;
  /** Whether the visit was only on the way to something else, as a search, a folder or an empty tab is. */
  passesBy: boolean;
  place: string;
  /** What was in front, for the sentence that tells what the task is about. */
  shown: string;
  /** The person's prompts to an AI agent, if there was no title and `shown` is taken from them. */
  asked: string | null;
  /** The last thing that the person wrote there, or else that the window showed. */
  quote: string | null;
}

const EDITORS =
  /^(code|visual studio code|cursor|windsurf|conductor|antigravity( ide)?|xcode|zed|sublime text|android studio|intellij idea|webstorm|pycharm|rider|codex)$/i;
const TERMINALS =
  /^(terminal|iterm2?|warp|alacritty|ghostty|kitty|wezterm|hyper|windowsterminal|cmd|powershell|pwsh)$/i;
const PASSING_APPS = /^(finder|explorer|spotlight|system settings|systemsettings|unknown)$/i;

/** Places where every visit is the same kind of work, whatever the title says. */
const KINDS: readonly { name: string; places: RegExp }[] = [
  {
    name: 'Email',
    places:
      /^(mail|outlook|olk|microsoft outlook|thunderbird|spark|superhuman|mail\.google\.com|outlook\.[a-z0-9]+\.com|mail\..+)$/i,
  },
  { name: 'Calendar', places: /^(calendar|fantastical|notion calendar|calendar\..+)$/i },
  { name: 'Slack messages', places: /^(slack|app\.slack\.com)$/i },
  { name: 'Teams messages', places: /^(microsoft teams|ms-teams|teams|teams\.microsoft\.com)$/i },
  {
    name: 'Messages',
    places: /^(messages|whatsapp.*|web\.whatsapp\.com|signal|telegram|web\.telegram\.org)$/i,
  },
  { name: 'Discord messages', places: /^(discord|discord\.com)$/i },
  { name: 'Zoom call', places: /^zoom(\.us)?$/i },
  { name: 'Music', places: /^(music|spotify|open\.spotify\.com|music\..+)$/i },
  { name: 'Watching YouTube', places: /^youtube\.com$/i },
];

/** Kinds of work in which a conversation may be a task of its own, if its text was read. */
const CHATS = /messages$/i;
const CONVERSATION_KIND = / \((dm|group dm|private)\)$/i;
const NOTE_VAULT = / - [^-]+ - Obsidian v?[\d.]+$/;

const CODE_SITES = /^(github\.com|gitlab\.com|bitbucket\.org)$/;
/** First parts of a code site's path that name no owner of a project. */
const CODE_SITE_SECTIONS = /^(settings|notifications|orgs|marketplace|topics|features|dashboard|account|-)$/;
/** The page of one ticket, request for review or commit, which names the work in its title. */
const CODE_WORK = /\/(pull|issues|commit|merge_requests|pull-requests|commits)\/[\da-f]+(\/|$)/;
/** What follows that name: on GitHub the author of a pull request, on GitLab a number or a commit's hash. */
const AFTER_PULL = / by \S+$/;
const AFTER_OTHERS = / \(([!#]\d+|[\da-f]{8})\)$/;
const SEARCHES = /^(google\.[a-z.]+|bing\.com|duckduckgo\.com|ecosia\.org|kagi\.com|search\..+)$/;
const LOCAL_SITES = /^(localhost|127\.0\.0\.1|\[::1\]|.+\.(local|test|localhost))$/;

/** What people call programs whose names in the system are different. */
const PROGRAM_NAMES: Readonly<Record<string, string>> = {
  winword: 'Word',
  excel: 'Excel',
  powerpnt: 'PowerPoint',
  outlook: 'Outlook',
  olk: 'Outlook',
  notepad: 'Notepad',
  windowsterminal: 'Terminal',
  'ms-teams': 'Microsoft Teams',
  'whatsapp.root': 'WhatsApp',
  'zoom.us': 'Zoom',
};

/** Sites whose names have capitals inside. */
const SITE_NAMES: Readonly<Record<string, string>> = {
  github: 'GitHub',
  gitlab: 'GitLab',
  linkedin: 'LinkedIn',
  stackoverflow: 'Stack Overflow',
  youtube: 'YouTube',
};

/** Parts of a title that name the program, its state or the person, never the work. */
const TITLE_NOISE =
  /^(google (docs|sheets|slides|drive|chrome)|visual studio code|microsoft (word|excel|powerpoint|edge)|word|excel|powerpoint|figma|notion|jira|confluence|chatgpt|claude( code)?|new tab|untitled|edited|saved|-?(zsh|bash|fish|pwsh|sh)|\d+\s*[x×]\s*\d+|\S+@\S+\.\S+|\d+ (messages|unread|items|pages).*|page \d+ of \d+)$/i;
const TITLE_SEPARATOR = /\s[-–—|·•]\s/;
const FILE_NAME = /\.[a-z][a-z0-9]{0,9}$/i;
const DOCUMENT_EXTENSION = /\.(docx?|xlsx?|pptx?|pages|numbers|key|pdf|md|txt|csv|mp4|mov|mkv|mp3)$/i;
const MAX_NAME_LENGTH = 60;
/** Longer titles are cut, so that no pattern here takes long. */
const MAX_TITLE_LENGTH = 500;

export function subjectOf(given: Artifact): Subject {
  const artifact = { ...given, title: given.title && cutText(given.title, MAX_TITLE_LENGTH) };
  if (artifact.call) return callSubject(artifact);
  const url = artifact.url && URL.canParse(artifact.url) ? new URL(artifact.url) : null;
  return url?.hostname ? pageSubject(artifact, url) : appSubject(artifact);
}

/** Whether a name only tells a kind of work, such as "Email" or "Calendar". */
export function isKindOfWork(name: string): boolean {
  return KINDS.some((kind) => kind.name === name);
}

export const isChat = (kindOfWork: string): boolean => CHATS.test(kindOfWork);

/** Where code is written and agents are asked to write it. */
export const isCodingApp = (app: string): boolean => EDITORS.test(app) || TERMINALS.test(app);

export const isCodeSite = (host: string): boolean => CODE_SITES.test(host);

/** The name as people write it: "#launch" for "launch (Channel)". */
export function conversationName(titlePart: string): string {
  return titlePart.replace(/^#?(.*) \(channel\)$/i, '#$1').replace(CONVERSATION_KIND, '');
}

function callSubject({ app, title }: Artifact): Subject {
  const service = !app || app === 'app' ? '' : programName(app);
  // "Zoom Meeting" names no meeting, "Sales meeting" does.
  const isAnyCall = (part: string) =>
    bareName(service).includes(bareName(part.replace(/\b(meeting|call)$/i, '')));
  const name = titleParts(title, service).find((part) => !isAnyCall(part));
  const general = `${service} call`.trim();
  return subject({ own: name, general: capitalize(general), startsOwn: true, place: service, shown: name });
}

function programName(app: string): string {
  return PROGRAM_NAMES[app.toLowerCase()] ?? app;
}

function appSubject({ app = '', title, surface_text }: Artifact): Subject {
  const place = programName(app) || 'Application';
  const parts = titleParts(title?.replace(NOTE_VAULT, ''), app);
  const general = place;
  const read = isCodingApp(app) ? null : windowTextOf(surface_text, app);
  const quote = read?.typed.at(-1) ?? read?.shown.at(-1);
  const kind = KINDS.find(({ places }) => places.test(app));
  if (kind) {
    const conversation = isChat(kind.name) && parts[0] ? conversationName(parts[0]) : undefined;
    const own = conversation && conversation !== place ? `${conversation} on ${place}` : undefined;
    return subject({ own, general: kind.name, startsOwn: read !== null, place, shown: parts[0], quote });
  }
  if (PASSING_APPS.test(app)) return subject({ general, place, shown: parts[0], passesBy: true });

  const prompts = read ? asPrompts(read) : surface_text;
  const asked =
    parts.length === 0 && !prompts?.startsWith(`${app} — `) ? subjectOfPrompts(prompts) : undefined;
  if (asked) {
    const { name, words, project } = asked;
    const where = project ? `${place} (${project})` : place;
    return subject({ own: name, general, startsOwn: true, place: where, shown: name, asked: words });
  }
  if (EDITORS.test(app)) {
    const project = parts.findLast((part) => !FILE_NAME.test(part));
    const file = parts.find((part) => FILE_NAME.test(part));
    return subject({ own: projectName(project), general, startsOwn: true, place, shown: file ?? project });
  }
  if (TERMINALS.test(app)) {
    // The title may name a running program and no project, so the visit can only join a task that is known.
    return subject({
      own: projectName(lastFolder(parts[0])),
      general,
      place,
      shown: parts[0],
      passesBy: true,
    });
  }
  const document = documentName(parts);
  return subject({ own: document, general, startsOwn: true, place, shown: document, quote });
}

function pageSubject({ title, surface_text }: Artifact, url: URL): Subject {
  const host = withoutWww(url.hostname);
  const site = siteName(host, title);
  const parts = titleParts(title, site);
  const page = { place: site, shown: parts[0], quote: windowTextOf(surface_text, site)?.typed.at(-1) };
  const kind = KINDS.find(({ places }) => places.test(host));
  if (kind) return subject({ ...page, general: kind.name });
  if (SEARCHES.test(host)) return subject({ ...page, general: 'Searching the web', passesBy: true });
  if (LOCAL_SITES.test(host)) {
    return subject({ ...page, own: projectName(parts[0]), general: 'Trying a local site', passesBy: true });
  }
  if (isCodeSite(host)) {
    const [, owner, project, section] = url.pathname.split('/');
    const afterName = section === 'pull' ? AFTER_PULL : AFTER_OTHERS;
    const name = CODE_WORK.test(url.pathname) ? parts[0]?.replace(afterName, '') : undefined;
    const own = CODE_SITE_SECTIONS.test(owner) ? undefined : (name ?? project);
    return subject({ ...page, own, general: site, startsOwn: true });
  }
  return subject({
    ...page,
    own: documentName(parts),
    general: site,
    startsOwn: true,
    passesBy: parts.length === 0,
  });
}

function subject(
  given: Pick<Subject, 'general' | 'place'> & {
    own?: string;
    shown?: string;
    startsOwn?: boolean;
    passesBy?: boolean;
    asked?: string;
    quote?: string;
  },
): Subject {
  return {
    startsOwn: false,
    passesBy: false,
    asked: null,
    ...given,
    own: given.own ? shorten(given.own) : null,
    shown: given.shown ? shorten(given.shown) : '',
    quote: given.quote ? shorten(given.quote) : null,
  };
}

/** The parts of a title that tell something, without unread counts, marks and the program's own name. */
function titleParts(title: string | undefined, programName: string): string[] {
  return (title ?? '')
    .replace(/^[^\p{L}\p{N}([#@"'/~]+/u, '')
    .replace(/^\(\d+\+?\)\s*/, '')
    .split(TITLE_SEPARATOR)
    .map((part) =>
      part
        .trim()
        .replace(/\(\d+\+?\)$/, '')
        .trim(),
    )
    .filter((part) => part !== '' && !TITLE_NOISE.test(part) && !isSameName(part, programName));
}

/** "Q3 - Budget review" is one name; a file's name stands alone, without the folder that follows it. */
function documentName(parts: readonly string[]): string | undefined {
  if (parts.length === 0) return undefined;
  return DOCUMENT_EXTENSION.test(parts[0]) ? parts[0].replace(DOCUMENT_EXTENSION, '') : parts.join(' - ');
}

function projectName(project: string | undefined): string | undefined {
  return project?.replace(/ [([].*$/, '');
}

/** The last folder of a terminal's title, which is a path, perhaps after the names of user and machine. */
function lastFolder(part: string | undefined): string | undefined {
  return part
    ?.replace(/^\S+@\S+:\s*/, '')
    .split(/[\\/]/)
    .findLast(Boolean);
}

/** The person's prompts, named by the first sentence of the oldest. A prompt may begin with its folder in brackets. */
function subjectOfPrompts(text = ''): { name: string; words: string; project?: string } | undefined {
  // The newest prompt comes first. The oldest tells what the work is about.
  const prompts = text.split('  ·  ').map((piece) => /^(?:\[([^\]:]+)\] )?(.*)$/s.exec(piece)!);
  const [, project, oldest] = prompts.at(-1)!;
  const sentence = oldest
    .split(/[\n.!?](?:\s|$)/, 1)[0]
    .replace(/^(please|can you|could you|hi|hey|ok|now|and|then)\b[\s,]*/i, '')
    .trim();
  if (sentence.length < 3) return undefined;
  return { name: capitalize(sentence), words: prompts.map(([, , words]) => words).join(' '), project };
}

/** A site as its pages write it, when their titles end with its name; else its host. */
function siteName(host: string, title: string | undefined): string {
  const labels = host.split('.');
  const main = labels.slice(0, -1).findLast((label) => !/^(co|com|org|net|ac|gov)$/.test(label)) ?? host;
  const parts = (title ?? '').split(TITLE_SEPARATOR).map((part) => part.trim());
  const written = parts.at(-1)!;
  const isItsName = parts.length > 1 ? bareName(written).includes(bareName(main)) : isSameName(written, main);
  return isItsName ? written : (SITE_NAMES[main] ?? host);
}

function isSameName(a: string, b: string): boolean {
  return bareName(a) !== '' && bareName(a) === bareName(b);
}

export function bareName(name: string): string {
  return name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
}

export function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

function shorten(text: string): string {
  if (text.length <= MAX_NAME_LENGTH) return text;
  const cut = text.slice(0, MAX_NAME_LENGTH);
  return `${cut.slice(0, Math.max(cut.lastIndexOf(' '), MAX_NAME_LENGTH / 2)).trimEnd()}…`;
}
