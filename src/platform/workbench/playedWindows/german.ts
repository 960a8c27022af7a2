import type { Element } from './elements.ts';

/** The names of windows' parts, and the form of times. */
const WORDS: readonly (readonly [english: RegExp, german: string])[] = [
  [/^User: /, 'Benutzer: '],
  [/^Channels and direct messages$/, 'Channels und Direktnachrichten'],
  [/ \(channel\)$/, ' (Channel)'],
  [/^Thread in /, 'Thread in Channel '],
  [/\bToday at (\d+:\d+(?::\d+)?)$/, 'Heute um $1 Uhr'],
  [/^ \(edited\) $/, ' (bearbeitet) '],
  [/^\(edited\)$/, '(bearbeitet)'],
  [/^composer$/, 'Editor'],
  [/^Messages in /, 'Nachrichten in '],
  [/^User status and settings$/, 'Benutzerstatus und Einstellungen'],
  [/^Manage profile and status$/, 'Profil und Status verwalten'],
  [/^You (?:said|responded):/, 'Du hast gesagt:'],
  [/^(\w+) (?:said|responded):/, '$1 hat gesagt:'],
  [/^Chat messages$/, 'Chatnachrichten'],
  [/^Message (\d+) of (\d+)$/, 'Nachricht $1 von $2'],
  [/^Sidebar$/, 'Seitenleiste'],
  [/^Start typing to edit text$/, 'Tippen, um den Text zu bearbeiten'],
  [/^New mail$/, 'Neue E-Mail'],
  [/^Reply all$/, 'Allen antworten'],
  [/^Message body$/, 'Nachrichtentext'],
];

export function inGerman({ facts, children }: Element): Element {
  const translated = (text: string) =>
    WORDS.reduce((rest, [english, german]) => rest.replace(english, german), text);
  return {
    facts: Object.fromEntries(Object.entries(facts).map(([name, text]) => [name, translated(text)])),
    children: children.map(inGerman),
  };
}
