import { messageOf } from '@workmosaic/shared';
import {
  AppTextBinder,
  createAppTextReader,
  createAppVersionResolver,
  DeltaRecorder,
  type HubTools,
  isOcrEligibleApp,
  LiveDeltaEvidence,
  OcrBinder,
  SenderDrift,
  scrub,
  withTimeout,
} from '../taskInference/index.ts';
import type { StartupContext } from './feature.ts';

const RETRY_WRITES_MS = 30_000;

type Context = Pick<StartupContext, 'state' | 'built'>;

/** The readers of other applications' windows, and the ledger of what the person typed there and on pages. */
export function buildScreenEvidence(context: Context, tools: HubTools) {
  const { state, built } = context;
  const { clock, logger, consents, isTracked, isHeldBack } = tools;
  const { axHelper, uiaHelper, ocrHelper } = built.nativeReaders;
  const platform = state.platform.app.os;
  const appVersionFn = createAppVersionResolver({ platform, tools: state.platform.tools });
  const onDrift = () => built.taskInference.getDriftProbe()?.runSoon();
  const senderDrift = new SenderDrift({ logger, onDrift, appVersionFn });
  const { deltaRecorder, deltaEvidence } = buildTypedLines(context, tools);
  const stopRetrying = clock.every(RETRY_WRITES_MS, () => deltaRecorder.retryWrites());

  const reader = createAppTextReader({ platform, axHelper, uiaHelper, logger, timers: clock });
  const appTextBinder = new AppTextBinder({
    ...reader,
    platform,
    clock,
    logger,
    consentGranted: consents.appText,
    isTracked,
    isHeldBack,
    deltaRecorder,
    senderDrift,
    appVersionFn,
    onTitleDrift: onDrift,
    onSelfName: (app, name) =>
      built.userContextStore.addAppName(built.authManager.getCurrentUser(), app, name),
    onWindowTitle(app, pid, title) {
      state.services.readWindowTitle?.remember?.(app, pid, title);
      built.taskInference.getAssembler()?.refreshTitleSoon();
    },
  });
  const ocrBinder = new OcrBinder({
    logger,
    consentGranted: consents.screenText,
    isTracked,
    isHeldBack,
    captureFn: withTimeout((pid) => ocrHelper.captureFocusedWindowText(pid), {
      logger,
      timers: clock,
      evt: 'ocr_capture_timeout',
    }),
  });

  return {
    collaborators: {
      deltaRecorder,
      deltaEvidence,
      senderDrift,
      appTextBinder,
      ocrBinder,
      hasAppTextExtractor: reader.hasExtractorFn,
      isOcrEligibleApp,
    },
    driftSources: {
      titleMinerStats: () => appTextBinder.titleMinerStats(),
      senderResults: () => senderDrift.results(),
    },
    /** Stops watching at once, and completes when the writes under way have landed. */
    async stop(): Promise<void> {
      stopRetrying();
      appTextBinder.resetCache();
      ocrBinder.resetCache();
      await Promise.all([deltaRecorder.flush(), deltaEvidence.flush()]);
    },
  };
}

function buildTypedLines({ built }: Context, { userDataDir, clock, logger, ...tools }: HubTools) {
  const deltaRecorder: DeltaRecorder = new DeltaRecorder({
    userDataDir,
    now: clock.now,
    localDate: tools.today,
    clean: scrub,
    onRow: (row) => deltaEvidence.push(row),
  });
  const deltaEvidence = new LiveDeltaEvidence({
    deltasPath: deltaRecorder.filePath,
    spans: tools.liveSpans,
    selfNames: () => built.userContextStore.names(built.authManager.getCurrentUser()),
    userId: tools.currentUserId,
    isSendable: (row) => tools.sendable.typedRow(row),
    logger,
    now: clock.now,
  });
  deltaEvidence
    .load()
    .catch((error) => console.warn('[taskInference] live deltas load failed:', messageOf(error)));
  return { deltaRecorder, deltaEvidence };
}
