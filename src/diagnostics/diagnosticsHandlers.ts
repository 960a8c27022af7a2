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

/** Accepts anything, so that a page in trouble can still report it. `mergeRendererCounts` leaves out unsound counts. */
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

/** Writes an error that a page reports into the error log. An unusable report is dropped, and the page isn't told. */
function acceptPageError(line: unknown): void {
  try {
    const { evt, props } = (line ?? {}) as { evt?: unknown; props?: unknown };
    if (!RENDERER_EVENTS.has(evt)) return;
    const given = props ?? {};
    if (!isRecord(given) || Buffer.byteLength(JSON.stringify(given)) > PROPS_CAP_BYTES) return;
    logAppError(evt as string, given);
  } catch {
    // The error's properties can't be written as JSON.
  }
}
