import { PLAYED_VENDORS_PATH } from '@workmosaic/shared';
import type { Router } from 'express';
import type { Backend } from '../backend.ts';

/**
 * The played ticket sources. They are built at the first request, because they need the backend's address, and a large
 * library that would slow down its start.
 */
export function vendorEndpoints(backend: Backend): void {
  let vendors: Promise<Router> | undefined;
  backend.http.use(async (request, response, next) => {
    if (![PLAYED_VENDORS_PATH, '/.well-known/oauth-'].some((start) => request.path.startsWith(start)))
      return next();
    vendors ??= import('../vendors/playVendors.ts').then(({ playVendors }) => playVendors(backend));
    (await vendors)(request, response, next);
  });
}
