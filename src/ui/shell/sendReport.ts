import type { BugReport, HelpMessage } from '../../bridge/channels/diagnostics.ts';
import { desktopApi } from '../desktopApi.ts';
import { ownMessageOf } from '../pageErrors.ts';

/** A message to the makers, as it is sent. */
export type Report = { diagnostics: BugReport } | { message: HelpMessage };

export type Outcome = { state: 'success'; reference?: string } | { state: 'error'; message: string };

const TRY_AGAIN = 'Could not send. Try again.';
/** An error that tells people nothing: a code, a proxy's answer as it came, or the network's own words. */
const NO_SENTENCE = /^(?:\w+|[{[<].*|fetch failed|The operation was aborted.*)$/s;

/** Never fails itself: that is one of the outcomes. */
export async function sendReport(report: Report): Promise<Outcome> {
  const api = desktopApi();
  const failed = (fallback: string, reason?: string): Outcome => ({
    state: 'error',
    message: reason && !NO_SENTENCE.test(reason) ? reason : fallback,
  });
  try {
    if ('diagnostics' in report) {
      const answer = await api?.diagnostics.submitReport(report.diagnostics);
      if (answer?.success) return { state: 'success', reference: answer.report_id };
      return failed('Could not send. Try again, or use Export diagnostics.', answer?.error);
    }
    const answer = await api?.support.sendHelpMessage(report.message);
    return answer && !answer.error ? { state: 'success' } : failed(TRY_AGAIN, answer?.error);
  } catch (error) {
    return { state: 'error', message: ownMessageOf(error) || TRY_AGAIN };
  }
}
