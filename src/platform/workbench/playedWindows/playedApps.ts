import type { DesktopApplication, ScriptedDesktop } from '../scriptedDesktop.ts';
import { chatGpt, claude } from './assistants.ts';
import { discord, slack, whatsApp } from './chats.ts';
import { type PlayedApp, YOU } from './elements.ts';
import { notion, obsidian, outlook } from './notes.ts';

const PLAYED_APPS: ReadonlyMap<string, PlayedApp> = new Map(
  Object.entries({
    ...{ slack, discord, claude, chatgpt: chatGpt, obsidian, notion },
    ...{ 'whatsapp.root': whatsApp, olk: outlook },
  }),
);
/** Any other shows its lines one below the other. */
const PLAIN: PlayedApp = { titleOf: (document) => document, isNote: true };

export function playedAppOf({ name }: Pick<DesktopApplication, 'name'>): PlayedApp {
  return PLAYED_APPS.get(name.toLowerCase()) ?? PLAIN;
}

export interface Conversation {
  app: string;
  /** Of the channel, the chat or the note. */
  name: string;
  /** Without them it shows what it showed the last time. In a chat they read "Mara: …" and "You: …". */
  lines?: string[];
}

/** What each application's conversations showed when they were left. */
const histories = new WeakMap<DesktopApplication, Map<string, string[]>>();

/** The person opens a conversation or a note, which brings its application to the front. */
export function openConversation(desktop: ScriptedDesktop, { app, name, lines }: Conversation): void {
  const application = desktop.place({ name: app });
  const history = histories.get(application) ?? new Map<string, string[]>();
  histories.set(application, history.set(application.conversation ?? '', application.text));
  // Each of the others has had news since it was left.
  const unread = [...history.keys()].filter((left) => left && left !== name).length;
  const title = playedAppOf(application).titleOf(name, unread);
  desktop.bringToFront({ name: app, title, conversation: name, text: lines ?? history.get(name) ?? [] });
  desktop.signal(application.pid, 'focus');
}

/** The person writes a line in the application in front; in a chat they send it. */
export function typeLine(desktop: ScriptedDesktop, line: string): void {
  const { front } = desktop;
  if (!front) return;
  const { isNote } = playedAppOf(front);
  desktop.place({ name: front.name, text: [...front.text, isNote ? line : `${YOU}: ${line}`], draft: '' });
  if (desktop.os === 'win32') desktop.signal(front.pid, 'typing');
  if (!isNote) desktop.signal(front.pid, 'cleared');
}

/** A line arrives in the application in front: "Mara: …", or an assistant's finished reply. */
export function receiveLine(desktop: ScriptedDesktop, line: string): void {
  const { front } = desktop;
  if (!front) return;
  const { assistant } = playedAppOf(front);
  desktop.place({ name: front.name, text: [...front.text, assistant ? `${assistant}: ${line}` : line] });
  if (assistant) desktop.signal(front.pid, 'announce');
}
