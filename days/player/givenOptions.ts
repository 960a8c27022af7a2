import { readFileSync } from 'node:fs';

/** What a played process was started with. It stands in a file: a day's events are too long for a command line. */
export const givenOptions = <Options>(): Options => JSON.parse(readFileSync(process.argv[2], 'utf8'));
