/**
 * The person's browsers as screens show them: icons, names and the state of the extension in each. Beside them the
 * rules for websites that a person types: `normalizeBlockPattern` is the one that blocking itself follows.
 */
export * from './BrowserIcon.tsx';
export * from './ExtensionStatusPill.tsx';
export * from './extensionSetup.ts';
export * from './extensionStatus.ts';
export * from './names.ts';
export * from './websites.ts';
