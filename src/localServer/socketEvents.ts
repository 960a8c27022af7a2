import { isRecord } from '@workmosaic/shared';
import type { Socket } from 'socket.io';
import type { Timers } from '../utils/timers.ts';
import type { Answer, ExtensionCommands } from './extensionCommands.ts';
import type { ExtensionSessions } from './extensionSessions.ts';
import { isNestedTooDeeply, offeredSession } from './payloads.ts';
import type { SettingsExchange } from './settingsExchange.ts';
import type { WindowClaims } from './windowClaims.ts';

const HANDSHAKE_LIMIT_MS = 30_000;

interface Needs {
  commands: ExtensionCommands;
  exchange: SettingsExchange;
  sessions: ExtensionSessions;
  claims: WindowClaims;
  timers: Timers;
}

/** Answers what an extension sends over its socket. */
export function serveSocket(socket: Socket, { commands, exchange, sessions, claims, timers }: Needs): void {
  const context = { originSocketId: socket.id };
  const stopWaiting = timers.after(HANDSHAKE_LIMIT_MS, () => exchange.sendWithoutHandshake(socket));
  socket.on('disconnect', stopWaiting);

  const handlers: Record<string, (payload: Record<string, unknown>) => unknown> = {
    'settings:handshake': (payload) => {
      stopWaiting();
      return exchange.handshakeSocket(socket, payload);
    },
    'settings:update': ({ updates }) => commands.updateSettings(updates, context),
    'activity:entry': (payload) => commands.reportActivity(payload),
    'activity:delta': (payload) => commands.reportTypedLines(payload),
    'block:fired': (payload) => commands.fireBlock(payload, context, 'ws'),
    'unblock:used': () => commands.useUnblock(context),
    // Older extensions still send this event.
    'block:break': () => undefined,
    'open:settings': () => commands.openSettings(),
    'open:bugReport': () => commands.openBugReport(),
    'focus:app': () => commands.focusApp(),
    'window:claimed': ({ claimId }) => claims.handleWindowClaimed(claimId),
    'window:claimSkip': ({ claimId, reason }) => claims.handleWindowClaimSkip(claimId, reason),
    'auth:sessionFromExtension': ({ session }) => sessions.adoptFromSocket(offeredSession(session)),
  };
  // Listeners for a single event are called a moment later, and not at all if the disconnect arrived together with the
  // message. The last visit before a browser closes would be lost.
  socket.onAny(async (event: string, payload: unknown) => {
    if (!socket.connected || !Object.hasOwn(handlers, event)) return;
    try {
      if (isNestedTooDeeply(payload)) throw new Error('Nested too deeply');
      const answer = (await handlers[event](isRecord(payload) ? payload : {})) as Answer | undefined;
      if (answer?.success === false) console.warn(`[LocalServer] ${event} refused: ${answer.error}`);
    } catch (error) {
      console.error(`[LocalServer] ${event} failed:`, error);
    }
  });
  socket.on('error', (error) => console.error('[LocalServer] Socket error:', error));
}
