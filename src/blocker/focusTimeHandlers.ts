import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { DistractionClassifier } from '../classifier/index.ts';
import type { AppWindow, ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
import type { AnalyticsManager } from './analyticsManager.ts';
import type { SessionManager } from './sessionManager.ts';

interface Deps {
  services: Slots<{
    sessionManager: SessionManager;
    analyticsManager: AnalyticsManager;
    classifier: DistractionClassifier;
  }>;
  getMainWindow(): AppWindow | null;
}

const NO_SCORE = { distractions: 0, totalClassifications: 0, focusScore: 100, formula: 'No data available' };

export function registerAnalyticsHandlers(registry: ChannelRegistry, { services }: Deps) {
  return registerHandlers(registry, {
    'analytics:get': {
      args: [z.string().catch('week')],
      handle: (_, period) => services.analyticsManager?.getAnalytics(period) ?? null,
    },
    'analytics:getTodayFocusScoreDetails': () =>
      services.analyticsManager?.getTodayFocusScoreDetails() ?? NO_SCORE,
  });
}

export function registerSessionHandlers(registry: ChannelRegistry, deps: Deps) {
  return registerHandlers(registry, {
    'session:getData': () => deps.services.sessionManager?.readAndFollow() ?? null,
    'session:reset': () => {
      const { classifier, sessionManager } = deps.services;
      if (!classifier || !sessionManager) return null;
      classifier.resetSession();
      return sessionManager.resetSession();
    },
    'window:requestFullscreen': () => {
      const window = deps.getMainWindow();
      if (window?.isDestroyed() !== false) return;
      window.setFullScreen(true);
      window.focus();
    },
  });
}
