import { useState } from 'react';
import type { ReportDefinition, TeamReport } from '../../../bridge/channels/teams.ts';
import { Button, Dialog, Switch, TextArea, TextField } from '../../kit/index.ts';
import {
  DEFAULT_REPORT_BRIEF,
  ErrorLine,
  newReportDefinition,
  parseRecipientEmails,
  REPORT_BRIEF_MAX,
  REPORT_NAME_MAX,
  REPORT_RECIPIENTS_MAX,
  reportErrorMessage,
  TOO_MANY_RECIPIENTS,
  toReportDefinition,
  useTeamAction,
  validateReportDefinition,
} from '../../teams/index.ts';
import {
  previewAction,
  ReportPreviewDialog,
  replaceIfOpen,
  type ShownPreview,
} from './ReportPreviewDialog.tsx';
import { MembersField, RecipientsField, ScheduleField } from './reportFields.tsx';
import type { ReportTeam } from './reportTeam.ts';

const notAnAddress = (rejected: readonly string[]) =>
  rejected.length > 0 ? `Not an email address: ${rejected.join(', ')}` : null;

/** The fields as they are edited, with what is typed in "Send to" and not yet an address. */
function useDraft(stored: TeamReport | undefined, setError: (error: string | null) => void) {
  const [opened] = useState(() => (stored ? toReportDefinition(stored) : newReportDefinition()));
  const [report, setReport] = useState(opened);
  const [typed, setTyped] = useState('');
  const change = (changes: Partial<ReportDefinition>) => {
    setReport({ ...report, ...changes });
    setError(null);
  };
  const takeTyped = (limit: number) => {
    const { added, rejected } = parseRecipientEmails(typed, report.recipients);
    const all = [...report.recipients, ...added];
    const next = { ...report, recipients: all.slice(0, limit) };
    setReport(next);
    setTyped(rejected.join(' '));
    return { next, fault: notAnAddress(rejected) ?? (all.length > limit ? TOO_MANY_RECIPIENTS : null) };
  };
  return {
    report,
    change,
    typed,
    setTyped,
    isDirty: typed.trim() !== '' || JSON.stringify(report) !== JSON.stringify(opened),
    commit: () => setError(takeTyped(REPORT_RECIPIENTS_MAX).fault),
    /** The report as it can be sent, or null with the reason shown. */
    finish(): ReportDefinition | null {
      const { next, fault } = takeTyped(Number.POSITIVE_INFINITY);
      const error = fault ?? validateReportDefinition(next);
      setError(error);
      return error ? null : next;
    },
  };
}

export function ReportEditorDialog(props: ReportTeam & { report?: TeamReport; onClose: () => void }) {
  const { teamId, report: stored, onChanged, onClose } = props;
  const { run, running, busy, error, setError, isGone } = useTeamAction();
  const draft = useDraft(stored, setError);
  const { report, change } = draft;
  const [preview, setPreview] = useState<ShownPreview>();
  const zone = stored?.tz || props.timezone;
  const replyTo = stored ? stored.created_by_email || props.ownerEmail : props.myEmail;

  const save = () => {
    const finished = draft.finish();
    if (!finished) return;
    void run(
      {
        name: stored ? 'report_edited' : 'report_created',
        call: (teams) => teams.saveReport(teamId, finished),
        explain: reportErrorMessage,
        onDone: () => onChanged().then(() => isGone() || onClose()),
        onRefused: (code) => code === 'stale' && onChanged(),
      },
      'save',
    );
  };
  const showPreview = () => {
    const finished = draft.finish();
    if (!finished) return;
    const request = { teamId, definition: { ...finished, tz: zone }, force: false };
    void run(previewAction({ request }, setPreview), 'preview');
  };

  const previewLabel =
    report.cadence === 'weekly' ? 'Preview with the last 7 days' : 'Preview with yesterday';
  const footer = (
    <div className="flex flex-1 flex-col gap-3">
      <ErrorLine>{error}</ErrorLine>
      <div className="flex gap-2">
        <Button className="mr-auto" busy={running === 'preview'} disabled={busy} onClick={showPreview}>
          {running === 'preview' ? 'Preview takes several seconds...' : previewLabel}
        </Button>
        <Button onClick={onClose}>Cancel</Button>
        <Button look="primary" busy={running === 'save'} disabled={busy} onClick={save}>
          {running === 'save' ? 'Saving...' : 'Save'}
        </Button>
      </div>
    </div>
  );
  return (
    <Dialog
      open
      width="reading"
      title={stored ? 'Edit report' : 'New report'}
      busy={busy}
      insistent={draft.isDirty}
      onEscape={onClose}
      onClose={onClose}
      footer={footer}
    >
      <div className="flex flex-col gap-4">
        <TextField
          label="Name"
          placeholder="Northwind weekly update"
          maxLength={REPORT_NAME_MAX}
          value={report.name}
          onChange={(event) => change({ name: event.target.value })}
        />
        <RecipientsField
          report={report}
          onChange={change}
          typed={draft.typed}
          onType={draft.setTyped}
          onCommit={draft.commit}
          hint={`Replies go to ${replyTo || (stored ? 'the team owner.' : 'your account email.')}`}
        />
        <div className="flex items-center gap-3">
          <div className="flex-1">
            <div className="font-medium">Send me a copy</div>
            <p className="text-12 text-soft">
              A copy of every report goes to {replyTo || 'the reply-to address'}.
            </p>
          </div>
          <Switch
            label="Send me a copy"
            checked={report.cc_creator}
            onChange={(cc_creator) => change({ cc_creator })}
          />
        </div>
        <MembersField report={report} onChange={change} members={props.members} />
        <ScheduleField report={report} onChange={change} zone={zone} />
        <TextArea
          label="Brief"
          hint="How the report should read: tone, what to emphasize, how to name things."
          rows={3}
          maxLength={REPORT_BRIEF_MAX}
          placeholder={DEFAULT_REPORT_BRIEF}
          value={report.brief}
          onChange={(event) => change({ brief: event.target.value })}
        />
      </div>
      {preview && (
        <ReportPreviewDialog
          preview={preview}
          onRerun={(next) => setPreview(replaceIfOpen(next))}
          onClose={() => setPreview(undefined)}
        />
      )}
    </Dialog>
  );
}
