import { buildValues } from '../analytics/buildValues.ts';

/** The maker's pages, set when the program is built. */
export const PRIVACY_POLICY_URL = String(
  import.meta.env.PUBLIC_PRIVACY_URL || 'https://workmosaic.example/privacy',
);
export const TERMS_URL = String(import.meta.env.PUBLIC_TERMS_URL || 'https://workmosaic.example/terms');

/** Where a person removes an access token that a new connection has replaced. */
export const CODE_HOST_TOKEN_PAGE_URL = 'https://github.com/settings/personal-access-tokens';

export const BACKEND_BASE_URL = buildValues.backendUrl;
