/** The small picture of a site or an application, and the letter tile that stands in where there is none. */
export * from './favicons.ts';
export * from './SiteIcon.tsx';
