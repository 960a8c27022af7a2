/** The Blocks page with its tabs, loaded on demand. What other screens use too belongs in `blocks`. */
export * from './BlocksPage.tsx';
