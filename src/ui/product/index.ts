/**
 * What this program is: the values that it is configured with, the maker's addresses, the logo, and the operating
 * system that it runs on with that system's words.
 */
export * from './links.ts';
export * from './pageValues.ts';
export * from './platform.ts';
