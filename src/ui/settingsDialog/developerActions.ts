import type { DesktopApi } from '../../bridge/desktopApi.ts';

/** The line under an action that has ended; none when the person thought better of it. */
export type ActionResult = { message: string; error?: boolean } | undefined;
export type DeveloperAction = (api: DesktopApi) => Promise<ActionResult>;

const failed = (message?: string) => ({ message: message || 'Failed.', error: true });
const didNotRun = (reason?: string) => failed(`Did not run: ${reason || 'unknown'}.`);
const orDash = (value: number | undefined) => value ?? '—';

const requestAction =
  (
    request: 'clearAllStats' | 'resetSetupNudges' | 'resetProductTour' | 'resetWhatsNew',
    message: string,
  ): DeveloperAction =>
  async ({ dev }) => {
    const answer = await dev[request]();
    return answer.success ? { message } : failed(answer.error);
  };

export const clearStatistics = requestAction('clearAllStats', 'Cleared.');
export const resetSetupNudges = requestAction(
  'resetSetupNudges',
  'Reset. Dismissals, toast dates, and gap counters cleared.',
);
export const resetProductTour = requestAction(
  'resetProductTour',
  'Re-armed. The tour runs again on the next app reload.',
);
export const resetPatchNotes = requestAction(
  'resetWhatsNew',
  'Cleared. The patch notes show again on the next app reload.',
);

export const runEditPass: DeveloperAction = async ({ edits }) => {
  const answer = await edits.runNow();
  if (!answer.ran) return didNotRun(answer.reason);
  const over = answer.days?.length ? ` over ${answer.days.join(', ')}` : '';
  return { message: `Done. ${answer.passes ?? 0} pass(es)${over}.` };
};

export const runProfilePass: DeveloperAction = async ({ profile }) => {
  const answer = await profile.runNow();
  return answer.ran
    ? { message: `Done. ${answer.suggested ?? 0} suggestion(s) on Home.` }
    : didNotRun(answer.reason);
};

export const exportLedgers: DeveloperAction = async ({ deltas }) => {
  const answer = await deltas.export();
  if (answer.success)
    return { message: `Saved ${answer.files?.join(' + ') ?? 'the ledgers'} to ${answer.path}.` };
  if ('canceled' in answer) return undefined;
  return failed(answer.error === 'no_ledgers' ? 'No ledger files yet.' : answer.error);
};

const typedNumber = (text: string) => (text.trim() === '' ? undefined : Number(text));

export const applyBlocks =
  (blocksLeft: string, dailyQuota: string): DeveloperAction =>
  async ({ dev }) => {
    const answer = await dev.setBlocks(typedNumber(blocksLeft), typedNumber(dailyQuota));
    if (!answer.success) return failed(answer.error);
    return {
      message: `Set blocks_left=${orDash(answer.blocks_left)}, daily_quota=${orDash(answer.daily_quota)}.`,
    };
  };

export const forceRollover =
  (reloadFields: () => Promise<void>): DeveloperAction =>
  async ({ dev }) => {
    const answer = await dev.forceRollover();
    if (!answer.success) return failed(answer.error);
    await reloadFields();
    const { blocks_left, streak } = answer;
    return {
      message: `Rolled over. blocks_left reset to ${orDash(blocks_left)} (= daily_quota), streak=${orDash(streak)}.`,
    };
  };
