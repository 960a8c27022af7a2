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
import { explainAs } from './reportTeam.ts';

/** A link would replace the frame's content. Aimed at a new window, which the sandbox refuses, it does nothing. */
const LINKS_LEAD_NOWHERE = '<base target="_blank">';

export interface ShownPreview extends ReportPreview {
  request: ReportPreviewRequest;
  recipients?: readonly string[];
}

type Show = (preview: ShownPreview) => void;

/** Renders a report. Only a rendering that was really made is counted. */
export function previewing(
  of: Pick<ShownPreview, 'request' | 'recipients'>,
  show: Show,
): TeamAction<AnswerOf<'teams:previewReport'>> {
  return {
    call: (teams) => teams.previewReport(of.request),
    explain: explainAs('preview_failed'),
    onRefused: () => captureTeamsAction('report_previewed', false),
    onDone(preview) {
      if (!preview.cached) captureTeamsAction('report_previewed', true);
      show({ ...of, ...preview });
    },
  };
}

export function ReportPreviewDialog(props: { preview: ShownPreview; onRerun: Show; onClose: () => void }) {
  const { html, madeAt, request, recipients } = props.preview;
  const { run, busy, error } = useTeamAction();
  const rerun = () => run(previewing({ request: { ...request, force: true }, recipients }, props.onRerun));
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
      {/* It is made of other people's words: it may run nothing and reach nothing of the page. */}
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

/** A rendering that ends after its dialog was closed doesn't open it again. */
export const replacing = (next: ShownPreview) => (shown: ShownPreview | undefined) => shown && next;
