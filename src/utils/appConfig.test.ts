import { LOCAL_BACKEND_URL } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { type AppConfig, appConfig, makerSiteUrl, pageValues, validateAppConfig } from './appConfig.ts';

const GOOD: AppConfig = {
  supabaseUrl: 'https://backend.example',
  supabaseAnonKey: 'a.b.c',
  analyticsKey: 'phc_Abc123',
  analyticsHost: 'https://events.example',
  githubAppSlug: 'work-mosaic',
  githubAppClientId: 'Iv23abcdef.12',
  githubAppClientSecret: '0123456789abcdef0123456789abcdef01234567',
};

it('reads each value when it is used; an empty one counts as unset', () => {
  vi.stubEnv('SUPABASE_URL', '');
  vi.stubEnv('MAKER_SITE_URL', '');
  expect([appConfig.supabaseUrl, makerSiteUrl()]).toEqual([LOCAL_BACKEND_URL, LOCAL_BACKEND_URL]);
  expect(appConfig.supabaseAnonKey.split('.')).toHaveLength(3);
  vi.stubEnv('SUPABASE_URL', 'https://backend.example/');
  vi.stubEnv('PUBLIC_ANALYTICS_HOST', 'https://events.example//');
  expect([appConfig.supabaseUrl, makerSiteUrl(), appConfig.analyticsHost]).toEqual([
    'https://backend.example',
    '',
    'https://events.example/',
  ]);
  vi.unstubAllEnvs();
});

it('gives the pages no secret', () => {
  vi.stubEnv('PUBLIC_TERMS_URL', 'https://terms.example');
  vi.stubEnv('GITHUB_APP_CLIENT_SECRET', 'secret');
  expect(pageValues().termsUrl).toBe('https://terms.example');
  expect(JSON.stringify(pageValues())).not.toContain('secret');
  vi.unstubAllEnvs();
});

it('names every value that has not its form', () => {
  expect(validateAppConfig(GOOD)).toEqual([]);
  expect(validateAppConfig({ ...GOOD, supabaseAnonKey: 'sb_publishable_Ab-1_c' })).toEqual([]);
  expect(
    validateAppConfig({
      ...GOOD,
      supabaseUrl: 'http://backend.example',
      supabaseAnonKey: 'a.b.c.d',
      githubAppSlug: '-work',
      githubAppClientSecret: '',
    }),
  ).toEqual([
    'supabaseUrl is not an https URL',
    'supabaseAnonKey is neither a publishable key nor a three-segment JWT',
    'githubAppSlug is not a GitHub App URL name',
    'githubAppClientSecret is not a 40-character client secret',
  ]);
  expect(validateAppConfig({})).toHaveLength(7);
});
