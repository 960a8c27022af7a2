import { pageValues } from './pageValues.ts';

/** The maker's pages, as the program is configured. */
export const PRIVACY_POLICY_URL = pageValues.privacyUrl;
export const TERMS_URL = pageValues.termsUrl;

/** The maker's places outside the program. */
export const COMMUNITY_LINK = 'https://workmosaic.example/community';
export const FOUNDER_CALL_LINK = 'https://workmosaic.example/call';
export const HELP_BOOKING_LINK = FOUNDER_CALL_LINK;
export const EXTENSION_PAGE_URL = 'https://workmosaic.example/extension';
export const RELEASES_PAGE_URL = 'https://workmosaic.example/releases';
export const MAIL_SENDER = 'no-reply@workmosaic.example';

/** Where a person removes an access token that a new connection has replaced. */
export const CODE_HOST_TOKEN_PAGE_URL = 'https://github.com/settings/personal-access-tokens';

export const BACKEND_BASE_URL = pageValues.backendUrl;
