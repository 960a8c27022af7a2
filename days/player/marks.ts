/** Two people share a computer. Each marks all that they do with a word, which must never turn up under the other. */
import { ACCOUNT } from './dayPlayer.ts';
import type { Happening } from './recordedDay.ts';

export const OTHER_ACCOUNT = 'alan@example.com';
const MARKS = new Map([
  [ACCOUNT, 'Quillon'],
  [OTHER_ACCOUNT, 'Zarfwick'],
]);
export const LEFT_BEHIND = 'Leftover';
const ANY_MARK = new RegExp([...MARKS.values()].join('|'), 'g');
/** The requests whose argument is a text of the person's. */
const WORDED_REQUESTS = ['taskContext:set', 'settings:addToSubjectiveBlockList'];
const SHOWN_AROUND = 70;

export const markOf = (account: string): string => MARKS.get(account)!;
export const asLeftBehind = (text: string): string => text.replace(ANY_MARK, LEFT_BEHIND);

export function marked<Event extends Happening>(event: Event, mark: string): Event {
  const { focus, visit, prompt, push, write, receive, blocked, request } = event;
  const before = (text = '') => `${mark} ${text}`;
  const behind = (text: string) => `${text} ${mark}`;
  return {
    ...event,
    focus: focus && { ...focus, title: before(focus.title) },
    visit: visit && { ...visit, title: before(visit.title), extract: behind(visit.extract) },
    prompt: prompt && { ...prompt, text: behind(prompt.text) },
    push: push && { ...push, commits: push.commits.map(behind) },
    write: write && behind(write),
    receive: receive && behind(receive),
    blocked: blocked && `${blocked}/${mark}`,
    request:
      request && WORDED_REQUESTS.includes(request[0]) ? [request[0], behind(`${request[1]}`)] : request,
  };
}

/** Tells of the other person's mark in a text of this account. */
export function strayMark(account: string, text: string): string | null {
  if (!MARKS.has(account)) return null;
  const at = text.search(new RegExp(markOf(account === ACCOUNT ? OTHER_ACCOUNT : ACCOUNT), 'i'));
  return at < 0
    ? null
    : `under ${account}: …${text.slice(Math.max(0, at - SHOWN_AROUND), at + SHOWN_AROUND)}…`;
}
