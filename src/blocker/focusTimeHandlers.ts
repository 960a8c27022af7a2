import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { DistractionClassifier } from '../classifier/index.ts';
import type { AppWindow, ChannelRegistry } from '../platform/platform.ts';
import type { AnalyticsManager } from './analyticsManager.ts';
import type { SessionManager } from './sessionManager.ts';

interface Deps {
  getSessionManager(): SessionManager | null;
  getAnalyticsManager(): AnalyticsManager | null;
  getClassifier(): DistractionClassifier | null;
  getMainWindow(): AppWindow | null;
}

const NO_SCORE = { distractions: 0, totalClassifications: 0, focusScore: 100, formula: 'No data available' };

export function registerAnalyticsHandlers(registry: ChannelRegistry, deps: Deps) {
  return registerHandlers(registry, {
    'analytics:get': {
      args: [z.string().catch('week')],
      handle: (_, period) => deps.getAnalyticsManager()?.getAnalytics(period) ?? null,
    },
    'analytics:getTodayFocusScoreDetails': () =>
      deps.getAnalyticsManager()?.getTodayFocusScoreDetails() ?? NO_SCORE,
  });
}

export function registerSessionHandlers(registry: ChannelRegistry, deps: Deps) {
  return registerHandlers(registry, {
    'session:getData': () => deps.getSessionManager()?.readAndFollow() ?? null,
    'session:reset': () => {
      const [classifier, sessionManager] = [deps.getClassifier(), deps.getSessionManager()];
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
