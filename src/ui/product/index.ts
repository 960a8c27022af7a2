/**
 * What this build of the program is: the values that it was built with, the maker's addresses, the logo, and the
 * operating system that it runs on with that system's words.
 */
export * from './buildValues.ts';
export * from './links.ts';
export * from './platform.ts';
