import { hostname } from 'node:os';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import {
  CodingBinder,
  DriftProbe,
  type DriftProbeOptions,
  defaultContext,
  type HubTools,
  isCodingPlace,
  WslTranscripts,
} from '../taskInference/index.ts';
import { callEdgeFunction } from '../utils/callEdgeFunction.ts';
import type { StartupContext } from './feature.ts';

/** The reader of coding agents' prompts, and the probe that watches it and the other readers of evidence. */
export function buildCodingEvidence(
  { state, built }: Pick<StartupContext, 'state' | 'built'>,
  { userDataDir, clock, logger, consents, isTracked }: HubTools,
  otherReaders: Pick<DriftProbeOptions, 'titleMinerStats' | 'senderResults'>,
) {
  const { app, tools } = state.platform;
  const common = {
    context: defaultContext(app),
    hostname: hostname(),
    userDataDir,
    logger,
    consentGranted: consents.codingHistory,
  };
  const codingBinder = new CodingBinder({
    ...common,
    isTracked,
    turnBegan: () => built.accountTurns.currentSince(),
    wasTracked: (fromMs, toMs) => built.accountTurns.wasTracked(fromMs, toMs),
    wasExcluded: (fromMs, toMs) => built.accountTurns.wasExcluded(isCodingPlace, fromMs, toMs),
    timers: clock,
    wsl: new WslTranscripts(app.os, tools),
  });
  // No tick may follow for hours: tracking can be paused, or the person away.
  built.settingsManager.onChange(() => {
    codingBinder.checkConsent();
    // The application in front may have been excluded, or is so no longer.
    built.accountTurns.follow();
  });
  const driftProbe = new DriftProbe({
    ...common,
    ...otherReaders,
    clock,
    appVersion: app.version,
    post: (body) =>
      callEdgeFunction(built.authManager, 'report-binder-drift', { body, timeoutMs: ONE_MINUTE_MS }),
  });
  return { codingBinder, driftProbe };
}
