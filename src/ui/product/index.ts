/**
 * The program's configured values, the maker's addresses, the logo, and the operating system that it runs on, with that
 * system's words.
 */
export * from './links.ts';
export * from './pageValues.ts';
export * from './platform.ts';
