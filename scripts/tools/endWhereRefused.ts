import { isRefusal } from '../../backend/isRefusal.ts';

/**
 * What the bundler writes itself it also fails to write itself, and tells that among much else. What it fails to read it
 * shows behind a line, under the import that names it.
 */
const OF_BUNDLER = /^[^│\n]*\(os error \d+\)/m;

function reasonOf(error: NodeJS.ErrnoException): string | undefined {
  // All that Node says of a new folder on a read-only disk is that it isn't there.
  if (error.syscall === 'mkdir' && error.code === 'ENOENT') return 'nothing can be written there';
  return isRefusal(error) ? error.message : OF_BUNDLER.exec(error.message)?.[0].trim();
}

/** For `catch`: ends with a sentence where a folder or its disk is at fault, and not the program. */
export const endWhereRefused = (failure: string, advice: string) => (error: Error) => {
  const reason = reasonOf(error);
  if (!reason) throw error;
  process.stderr.write(`\n${failure}: ${reason}.\n${advice}\n`);
  process.exit(1);
};
