import { isRecord, messageOf } from '@workmosaic/shared';
import { z } from 'zod';
import type { DiagnosticsChannels, PageCounts } from '../bridge/channels/diagnostics.ts';
import { type Handlers, registerHandlers } from '../bridge/handlers.ts';
import type { AppWindow, ChannelRegistry } from '../platform/platform.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import {
  buildSnapshot,
  type DiagnosticsDeps,
  exportDiagnostics,
  mergeRendererCounts,
  submitReport,
} from './report.ts';

export interface DiagnosticsHandlerDeps extends DiagnosticsDeps {
  getMainWindow(): AppWindow | null;
}

/** A page in trouble must still be able to report it: what is unsound in its counts is left out where they are merged. */
const Counts = z.custom<PageCounts | undefined>();

type Channels = Extract<keyof DiagnosticsChannels, `diagnostics:${string}`>;

export function registerDiagnosticsHandlers(registry: ChannelRegistry, deps: DiagnosticsHandlerDeps) {
  const handlers: Handlers<Channels, unknown> = {
    'diagnostics:selfCheck': {
      args: [Counts],
      handle: (_sender, counts) => {
        try {
          return mergeRendererCounts(buildSnapshot(deps), counts);
        } catch (error) {
          console.error('[Diagnostics] self-check failed:', messageOf(error));
          return null;
        }
      },
    },
    'diagnostics:submitReport': {
      args: [z.looseObject({ tester_text: z.string(), contact: z.string().optional().catch(undefined) })],
      refuse: () => ({ success: false, error: 'Message is required' }),
      handle: (_sender, report) => submitReport(deps, report),
    },
    'diagnostics:exportReport': {
      args: [Counts],
      handle: (_sender, counts) =>
        exportDiagnostics(deps, { parentWindow: deps.getMainWindow(), renderer: counts }),
    },
  };
  registry.listen('diagnostics:logError', (_sender, line) => acceptPageError(line));
  return registerHandlers(registry, handlers);
}

/** The failures that pages report. A fixed list: each name gets a place of its own in the error log's throttle. */
export const RENDERER_EVENTS: ReadonlySet<unknown> = new Set([
  'renderer_snapshot_failed',
  'renderer_snapshot_user_mismatch',
  'renderer_live_poll_failed',
  'renderer_uncaught',
  'renderer_error_flood',
]);

export const PROPS_CAP_BYTES = 1024;

/** Takes a page's line into the error log, or drops it without a word: a page that fails can't be told anything. */
function acceptPageError(line: unknown): void {
  try {
    const { evt, props } = (line ?? {}) as { evt?: unknown; props?: unknown };
    if (!RENDERER_EVENTS.has(evt)) return;
    const given = props ?? {};
    if (!isRecord(given) || Buffer.byteLength(JSON.stringify(given)) > PROPS_CAP_BYTES) return;
    logAppError(evt as string, given);
  } catch {
    // No JSON.
  }
}
