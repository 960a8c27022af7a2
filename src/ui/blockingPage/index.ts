/** The Blocks page with its tabs, loaded on demand. Parts that other screens use too belong in `blocking`. */
export * from './BlocksPage.tsx';
