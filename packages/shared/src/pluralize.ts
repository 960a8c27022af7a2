/** 21,000 */
export const formatCount = (count: number): string => count.toLocaleString('en-US');

/** "1 task", "3 tasks" */
export function pluralize(count: number, singular: string, plural = `${singular}s`): string {
  return `${formatCount(count)} ${count === 1 ? singular : plural}`;
}
