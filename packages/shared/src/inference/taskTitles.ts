export const MIXED_POOL_TITLE = 'Mixed';
export const MOSTLY_POOL_PREFIX = 'Mostly ';
export const SCROLLING_TITLE_PREFIX = 'Scrolling ';

/** Whether a row pools short stretches of several tasks, told by its title. */
export function isPoolTitle(title: unknown): boolean {
  return typeof title === 'string' && (title === MIXED_POOL_TITLE || title.startsWith(MOSTLY_POOL_PREFIX));
}

/** Whether a title names no task of its own: a pool or a bout of scrolling. */
export function isReservedName(title: unknown): boolean {
  return isPoolTitle(title) || (typeof title === 'string' && title.startsWith(SCROLLING_TITLE_PREFIX));
}

/** What a row is called where it is shown or sent: a pool in which one task took most of the time bears that one's name. */
export function shownTitle(title: string): string {
  return title.startsWith(MOSTLY_POOL_PREFIX) ? title.slice(MOSTLY_POOL_PREFIX.length) : title;
}

/**
 * Whether a group of stretches only has the name of one of its tasks, or of two as earlier versions put them together:
 * "Offer and Budget", or "Sales plan and report" where both begin alike. It tells nothing of the others, which are shown
 * under their own.
 */
export function isNamedByTasks(
  group: { name: string; userNamed?: boolean },
  tasks: readonly string[],
): boolean {
  // Models write a name with other capitals now and then.
  const [name, ...titles] = [group.name, ...tasks].map((text) => text.trim().toLowerCase());
  const isEnd = (text: string) => titles.some((title) => ` ${title}`.endsWith(` ${text}`));
  const isStart = (text: string) => name.startsWith(text) && isEnd(name.slice(text.length));
  return !group.userNamed && titles.some((title) => name === title || isStart(`${title} and `));
}
