/** This program's processes; unpackaged, it runs under its runtime's name. */
export const isOwnProgram = (appName: string): boolean => /workmosaic|\belectron\b/i.test(appName);
