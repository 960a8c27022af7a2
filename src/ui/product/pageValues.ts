import { LOCAL_BACKEND_ANON_KEY, LOCAL_BACKEND_URL } from '@workmosaic/shared';
import type { PageValues } from '../../bridge/pageValues.ts';
import { desktopApi } from '../desktopApi.ts';

/** Absent when a page is opened outside the program. */
const given: Partial<PageValues> = desktopApi()?.pageValues ?? {};

/** The values of the program that shows the page: one build of the pages serves every program. */
export const pageValues: PageValues = {
  backendUrl: given.backendUrl || LOCAL_BACKEND_URL,
  backendKey: given.backendKey ?? LOCAL_BACKEND_ANON_KEY,
  analyticsKey: given.analyticsKey ?? '',
  analyticsHost: given.analyticsHost ?? '',
  privacyUrl: given.privacyUrl || 'https://workmosaic.example/privacy',
  termsUrl: given.termsUrl || 'https://workmosaic.example/terms',
  faviconService: given.faviconService ?? '',
};
