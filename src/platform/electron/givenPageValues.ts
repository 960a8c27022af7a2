import type { PageValues } from '../../bridge/pageValues.ts';

const ARGUMENT = '--page-values=';

/** An argument for the process of a page, where only the script that runs before the page can read it. */
export const asArgument = (values: PageValues) => ARGUMENT + encodeURIComponent(JSON.stringify(values));

export function readPageValues(argv: readonly string[]): PageValues | undefined {
  const given = argv.find((argument) => argument.startsWith(ARGUMENT));
  return given && JSON.parse(decodeURIComponent(given.slice(ARGUMENT.length)));
}
