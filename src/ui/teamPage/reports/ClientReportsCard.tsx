import { pluralize } from '@workmosaic/shared';
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { TeamReport } from '../../../bridge/channels/teams.ts';
import { Button, cx } from '../../kit/index.ts';
import {
  AvatarStack,
  OptionsMenu,
  REPORT_AVATAR_LIMIT,
  RoleChip,
  reportErrorMessage,
  reportRecipientsLabel,
  reportScheduleLabel,
  toReportDefinition,
  useConfirmation,
  useTeamAction,
} from '../../teams/index.ts';
import { relativeTimeAgo } from '../../time/index.ts';
import { SectionCard } from '../SectionCard.tsx';
import { ReportEditorDialog } from './ReportEditorDialog.tsx';
import {
  previewAction,
  ReportPreviewDialog,
  replaceIfOpen,
  type ShownPreview,
} from './ReportPreviewDialog.tsx';
import { explainReportError, type ReportTeam } from './reportTeam.ts';

const addressesOf = ({ recipients }: TeamReport) => recipients.map(({ email }) => email);

/** One action runs at a time, for all reports together. */
export function ClientReportsCard({ reports, ...team }: ReportTeam & { reports: readonly TeamReport[] }) {
  const { teamId, myEmail, onChanged } = team;
  const { run, running, busy } = useTeamAction({ toasts: true });
  const { ask, dialog } = useConfirmation();
  const [edited, edit] = useState<{ report?: TeamReport }>();
  const [preview, setPreview] = useState<ShownPreview>();

  const showPreview = (report: TeamReport) =>
    run(
      previewAction(
        { request: { teamId, reportId: report.id }, recipients: addressesOf(report) },
        setPreview,
      ),
      `preview ${report.id}`,
    );
  const sendNow = (report: TeamReport) => {
    const addresses = addressesOf(report);
    const me = myEmail?.toLowerCase() ?? '';
    // The copy goes to the report's author, not to its sender.
    const getsCopy =
      report.cc_creator && report.created_by_email?.toLowerCase() === me && !addresses.includes(me);
    const onDone = () => {
      toast.success(
        `Sent to ${pluralize(addresses.length, 'recipient')}${getsCopy ? ' and a copy to you' : ''}`,
      );
      return onChanged();
    };
    const explain = explainReportError('send_failed');
    return run(
      { name: 'report_sent_now', call: (teams) => teams.sendReportNow(report.id), explain, onDone },
      `send ${report.id}`,
    );
  };
  const setEnabled = (report: TeamReport, enabled: boolean) => {
    if (enabled && report.recipients.length === 0) return edit({ report: { ...report, enabled } });
    return run({
      name: enabled ? 'report_resumed' : 'report_paused',
      call: (teams) => teams.saveReport(teamId, { ...toReportDefinition(report), enabled }),
      explain: reportErrorMessage,
      onDone: onChanged,
      onRefused: (code) => code === 'stale' && onChanged(),
    });
  };
  const remove = (report: TeamReport) =>
    ask({
      title: `Delete ${report.name}?`,
      text: `No more emails go to ${reportRecipientsLabel(addressesOf(report))}. Reports already sent are not affected.`,
      confirmLabel: 'Delete',
      destructive: true,
      name: 'report_deleted',
      call: (teams) => teams.deleteReport(report.id),
      explain: reportErrorMessage,
      onDone: onChanged,
    });

  const newReport = (
    <Button size="small" icon={<Plus />} onClick={() => edit({})}>
      New report
    </Button>
  );
  return (
    <SectionCard title="Client reports" action={newReport}>
      {reports.length === 0 && (
        <p className="p-4 text-soft">
          No reports yet. A report emails a client what the team worked on, every day or every week.
        </p>
      )}
      <ul className="divide-y divide-line empty:hidden">
        {reports.map((report) => {
          const [isRendering, isSending] = [
            running === `preview ${report.id}`,
            running === `send ${report.id}`,
          ];
          const isPaused = report.enabled === false;
          return (
            <li key={report.id} className="flex items-center gap-2 px-4 py-3">
              <ReportSummary report={report} members={team.members} />
              <Button
                size="small"
                aria-label={isRendering ? undefined : `Preview ${report.name}`}
                busy={isRendering}
                disabled={busy}
                onClick={() => showPreview(report)}
              >
                {isRendering ? 'Rendering...' : 'Preview'}
              </Button>
              <Button
                size="small"
                aria-label={isSending ? undefined : `Send now: ${report.name}`}
                busy={isSending}
                disabled={busy || report.recipients.length === 0}
                onClick={() => sendNow(report)}
              >
                {isSending ? 'Sending...' : 'Send now'}
              </Button>
              <OptionsMenu
                label={`Options for ${report.name}`}
                disabled={busy}
                items={[
                  { label: 'Edit', onSelect: () => edit({ report }) },
                  { label: isPaused ? 'Resume' : 'Pause', onSelect: () => setEnabled(report, isPaused) },
                  { label: 'Delete', danger: true, onSelect: () => remove(report) },
                ]}
              />
            </li>
          );
        })}
      </ul>
      {edited && <ReportEditorDialog {...team} report={edited.report} onClose={() => edit(undefined)} />}
      {preview && (
        <ReportPreviewDialog
          preview={preview}
          onRerun={(next) => setPreview(replaceIfOpen(next))}
          onClose={() => setPreview(undefined)}
        />
      )}
      {dialog}
    </SectionCard>
  );
}

function ReportSummary({ report, members }: Pick<ReportTeam, 'members'> & { report: TeamReport }) {
  const addresses = addressesOf(report);
  const isPaused = report.enabled === false;
  return (
    <div className="min-w-0 flex-1">
      <div className="flex items-center gap-2">
        <span className={cx('truncate font-medium', isPaused && 'text-soft')}>{report.name}</span>
        {isPaused && (
          <RoleChip tone="amber">{addresses.length === 0 ? 'Paused: no recipients' : 'Paused'}</RoleChip>
        )}
      </div>
      <div className="mt-1 flex flex-wrap items-center gap-x-2 gap-y-1 text-12 text-soft">
        <span title={addresses.join(', ')} className="truncate">
          {reportRecipientsLabel(addresses)}
        </span>
        <ReportMembersChip ids={report.member_user_ids} members={members} />
        <RoleChip>{reportScheduleLabel(report)}</RoleChip>
        <span>
          {report.last_sent_at ? `Last sent ${relativeTimeAgo(report.last_sent_at)}` : 'Never sent'}
        </span>
      </div>
    </div>
  );
}

function ReportMembersChip({ ids, members }: Pick<ReportTeam, 'members'> & { ids: readonly string[] }) {
  if (ids.length === 0) return <RoleChip>Everyone</RoleChip>;
  if (!members) return null;
  const people = ids
    .flatMap((id) => members.find(({ memberUserId }) => memberUserId === id) ?? [])
    .map(({ memberUserId, name, avatarUrl }) => ({ id: memberUserId, name, src: avatarUrl }));
  if (people.length === 0) return <RoleChip>No current members</RoleChip>;
  const names = people.map(({ name }) => name).join(', ');
  return (
    <span role="img" aria-label={names} title={names} className="*:pointer-events-none">
      <AvatarStack people={people} limit={REPORT_AVATAR_LIMIT} size="size-7" />
    </span>
  );
}
