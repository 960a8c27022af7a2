/** The Blocks page with its tabs, loaded on demand. What other screens use too belongs in `blocking`. */
export * from './BlocksPage.tsx';
