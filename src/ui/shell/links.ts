/** The maker's places outside the program. */
export const COMMUNITY_LINK = 'https://workmosaic.example/community';
export const FOUNDER_CALL_LINK = 'https://workmosaic.example/call';
export const HELP_BOOKING_LINK = FOUNDER_CALL_LINK;
