import { LOCAL_BACKEND_ANON_KEY, LOCAL_BACKEND_URL } from '@workmosaic/shared';

/** The build's values that everybody may know, by the names that the background process uses too. */
const given: Readonly<Record<string, string | undefined>> = import.meta.env.BUILD_VALUES ?? {};

/** What a build gives the pages. Without an analytics key no event leaves the page. */
export const buildValues = {
  analyticsKey: given.PUBLIC_ANALYTICS_KEY ?? '',
  analyticsHost: given.PUBLIC_ANALYTICS_HOST ?? '',
  backendUrl: given.SUPABASE_URL ?? LOCAL_BACKEND_URL,
  backendKey: given.SUPABASE_ANON_KEY ?? LOCAL_BACKEND_ANON_KEY,
  privacyUrl: given.PUBLIC_PRIVACY_URL ?? 'https://workmosaic.example/privacy',
  termsUrl: given.PUBLIC_TERMS_URL ?? 'https://workmosaic.example/terms',
};

/** Answers the picture of a site, whose host takes the place of "{host}"; without one, letters stand for sites. */
export const FAVICON_SERVICE = given.PUBLIC_FAVICON_SERVICE ?? '';
