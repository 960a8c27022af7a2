import type { ReportPreview, ReportPreviewRequest } from '../../../bridge/channels/teams.ts';
import type { AnswerOf } from '../../../bridge/channels.ts';
import { Button, cx, Dialog } from '../../kit/index.ts';
import {
  captureTeamsAction,
  ErrorLine,
  reportRecipientsLabel,
  type TeamAction,
  useTeamAction,
} from '../../teams/index.ts';
import { formatLocalTime } from '../../time/index.ts';
import { explainReportError } from './reportTeam.ts';

/** A link would replace the frame's content. Aimed at a new window, which the sandbox refuses, it does nothing. */
const LINKS_LEAD_NOWHERE = '<base target="_blank">';

export interface ShownPreview extends ReportPreview {
  request: ReportPreviewRequest;
  recipients?: readonly string[];
}

type Show = (preview: ShownPreview) => void;

/** The action that renders a report's preview. Analytics count only new renderings, none that was kept. */
export function previewAction(
  report: Pick<ShownPreview, 'request' | 'recipients'>,
  show: Show,
): TeamAction<AnswerOf<'teams:previewReport'>> {
  return {
    call: (teams) => teams.previewReport(report.request),
    explain: explainReportError('preview_failed'),
    onRefused: () => captureTeamsAction('report_previewed', false),
    onDone(preview) {
      if (!preview.cached) captureTeamsAction('report_previewed', true);
      show({ ...report, ...preview });
    },
  };
}

export function ReportPreviewDialog(props: { preview: ShownPreview; onRerun: Show; onClose: () => void }) {
  const { html, madeAt, request, recipients } = props.preview;
  const { run, busy, error } = useTeamAction();
  const rerun = () => run(previewAction({ request: { ...request, force: true }, recipients }, props.onRerun));
  const facts = [
    madeAt && `Made ${formatLocalTime(madeAt)}`,
    recipients && `Sent to ${reportRecipientsLabel(recipients)}`,
  ];
  const footer = (
    <>
      <div className="mr-auto flex items-center gap-3">
        <Button busy={busy} onClick={rerun}>
          {busy ? 'Re-running, takes several seconds...' : 'Re-run'}
        </Button>
        <ErrorLine>{error}</ErrorLine>
      </div>
      <Button onClick={props.onClose}>Close</Button>
    </>
  );
  return (
    <Dialog
      open
      width="wide"
      title="Report preview"
      description={facts.filter(Boolean).join(' · ')}
      onClose={props.onClose}
      footer={footer}
    >
      {/* The report quotes other people's texts: the frame may run no script and reach nothing of the page. */}
      <iframe
        title="The report as it is mailed"
        sandbox=""
        srcDoc={`${html ?? ''}${LINKS_LEAD_NOWHERE}`}
        className={cx(
          'block h-[min(560px,calc(100vh-260px))] w-full rounded-control border border-line bg-[#fff] transition-opacity duration-150',
          busy && 'opacity-50',
        )}
      />
    </Dialog>
  );
}

/** Shows a new rendering only while the dialog is open: one that ends later must not open it again. */
export const replaceIfOpen = (next: ShownPreview) => (shown: ShownPreview | undefined) => shown && next;
