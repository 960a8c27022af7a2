import { messageOf } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import { callEdgeFunction, type TokenHolder } from '../utils/callEdgeFunction.ts';
import type { Slots } from '../utils/slots.ts';

const filledText = z.string().min(1);

interface ConversionAnswer {
  success?: boolean;
  data?: object;
  /** No advertisement led to this installation. */
  skipped?: boolean;
  reason?: string;
}

export function registerAdsHandlers(
  registry: ChannelRegistry,
  { services }: { services: Slots<{ authManager: TokenHolder }> },
) {
  return registerHandlers(registry, {
    'ads:uploadAccountConversion': {
      args: [
        z.object({ deviceId: filledText, userId: filledText, email: filledText, eventTimeIso: filledText }),
      ],
      refuse: () => ({ success: false, error: 'Missing required fields' }),
      async handle(_sender, { deviceId, userId, email, eventTimeIso }) {
        const body = {
          conversion_type: 'account_created',
          order_id: `${userId}-${deviceId}`,
          event_time_iso: eventTimeIso,
          device_id: deviceId,
          email,
        };
        try {
          const { success, data, skipped, reason } = await callEdgeFunction<ConversionAnswer>(
            services.authManager,
            'upload-google-ads-conversion',
            { body, expectedUserId: userId },
          );
          return skipped
            ? { success: false, data: { skipped: true, reason } }
            : { success: success === true, data };
        } catch (error) {
          console.error('[Ads] The conversion was not uploaded:', messageOf(error));
          return { success: false, error: messageOf(error) };
        }
      },
    },
  });
}
