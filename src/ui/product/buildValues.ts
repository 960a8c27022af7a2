import { LOCAL_BACKEND_ANON_KEY, LOCAL_BACKEND_URL } from '@workmosaic/shared';

/** What a build gives the pages. Without an analytics key no event leaves the page. */
export const buildValues = {
  analyticsKey: String(import.meta.env.PUBLIC_ANALYTICS_KEY ?? ''),
  analyticsHost: String(import.meta.env.PUBLIC_ANALYTICS_HOST ?? ''),
  backendUrl: String(import.meta.env.PUBLIC_SUPABASE_URL || LOCAL_BACKEND_URL),
  backendKey: String(import.meta.env.PUBLIC_SUPABASE_ANON_KEY || LOCAL_BACKEND_ANON_KEY),
};

/** Answers the picture of a site, whose host takes the place of "{host}"; without one, letters stand for sites. */
export const FAVICON_SERVICE = String(import.meta.env.PUBLIC_FAVICON_SERVICE ?? '');
