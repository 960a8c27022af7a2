import { isRefusal } from '../../backend/isRefusal.ts';

/** What the bundler writes itself it also fails to write itself, and tells that among much else. */
const OF_BUNDLER = /.*\(os error \d+\)/;

/** For `catch`: ends with a sentence where a folder or its disk is at fault, and not the program. */
export const endWhereRefused = (failure: string, advice: string) => (error: Error) => {
  const reason = isRefusal(error) ? error.message : OF_BUNDLER.exec(error.message)?.[0].trim();
  if (!reason) throw error;
  process.stderr.write(`\n${failure}: ${reason}.\n${advice}\n`);
  process.exit(1);
};
