import { type FormEvent, useEffect, useRef, useState } from 'react';
import type { Membership } from '../../bridge/channels/teams.ts';
import { Button, Row, RowCard, TextButton, TextField } from '../kit/index.ts';
import {
  aiProviderNotice,
  LEAVE_TEAM_NOTICE,
  OptionsMenu,
  TeamLogo,
  useConfirmation,
  useTeamAction,
} from '../teams/index.ts';
import { formatShortDate } from '../time/index.ts';
import type { RefreshProps } from './refresh.ts';
import { SharePreviewDialog } from './SharePreviewDialog.tsx';

const DISPLAY_NAME_MAX = 60;
const KEY_FAILING =
  " The key isn't working right now, so your activity is processed on Workmosaic's account.";

interface MemberTeamPanelProps extends RefreshProps {
  membership: Membership;
  /** Whether this team decides which AI account processes the member's activity: the team joined first does. */
  showAi: boolean;
}

export function MemberTeamPanel({ membership, showAi, onRefresh }: MemberTeamPanelProps) {
  const { team_id: teamId, name, joined_at, ai_provider, context } = membership;
  const { ask, dialog } = useConfirmation();
  const [isPreviewOpen, setPreviewOpen] = useState(false);
  const leave = () =>
    ask({
      title: `Leave ${name}?`,
      text: LEAVE_TEAM_NOTICE,
      confirmLabel: 'Leave team',
      destructive: true,
      name: 'left',
      call: (teams) => teams.leaveTeam(teamId),
      onDone: onRefresh,
      onRefused: onRefresh,
    });
  return (
    <RowCard>
      <Row
        icon={<TeamLogo name={name} logoUrl={membership.logo_url} size={36} />}
        label={`You share your time with ${name}`}
        description={
          <>
            as <DisplayNameEditor teamId={teamId} name={membership.display_name} onSaved={onRefresh} />
            {joined_at && `, since ${formatShortDate(joined_at)}`} ·{' '}
            <TextButton onClick={() => setPreviewOpen(true)}>See what they see</TextButton>
          </>
        }
        control={
          <OptionsMenu
            label="Team options"
            items={[{ label: 'Leave team', danger: true, onSelect: leave }]}
          />
        }
      />
      {showAi && ai_provider && (
        <p className="px-4 py-3 text-12 text-soft">
          {aiProviderNotice(name, ai_provider)}
          {membership.ai_failing && KEY_FAILING}
        </p>
      )}
      {context && <ContextRow context={context} />}
      {isPreviewOpen && <SharePreviewDialog teamId={teamId} onClose={() => setPreviewOpen(false)} />}
      {dialog}
    </RowCard>
  );
}

function ContextRow({ context }: { context: string }) {
  const [isWhole, setWhole] = useState(false);
  return (
    <Row
      label="Team context"
      description={<p className={isWhole ? 'selectable whitespace-pre-wrap' : 'truncate'}>{context}</p>}
      control={
        <Button look="quiet" size="small" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
          {isWhole ? 'Hide' : 'Show'}
        </Button>
      }
    />
  );
}

function DisplayNameEditor({
  teamId,
  name,
  onSaved,
}: {
  teamId: string;
  name: string;
  onSaved: () => Promise<unknown>;
}) {
  const [typed, setTyped] = useState<string | null>(null);
  const { run, busy } = useTeamAction({ toasts: true });
  const frame = useRef<HTMLDivElement>(null);
  const isEditing = typed !== null;
  useEffect(() => {
    if (!isEditing) return;
    const element = frame.current;
    element?.querySelector('input')?.focus();
    return () => element?.querySelector('button')?.focus();
  }, [isEditing]);

  const close = () => setTyped(null);
  const save = (event: FormEvent) => {
    event.preventDefault();
    const next = typed?.trim();
    if (!next || next === name) return close();
    void run({
      name: 'renamed_self',
      call: (teams) => teams.setDisplayName(teamId, next),
      onDone: () => onSaved().then(close),
    });
  };
  return (
    <div ref={frame} className="inline">
      {isEditing ? (
        <form onSubmit={save} className="inline-flex items-center gap-1.5">
          <TextField
            label="Your name on this team"
            hideLabel
            data-takes-escape
            maxLength={DISPLAY_NAME_MAX}
            value={typed}
            readOnly={busy}
            onChange={(event) => setTyped(event.target.value)}
            onKeyDown={({ key }) => key === 'Escape' && close()}
            className="h-7!"
          />
          <Button type="submit" size="small" busy={busy}>
            {busy ? 'Saving...' : 'Save'}
          </Button>
        </form>
      ) : (
        <>
          <span className="text-text">{name}</span>{' '}
          <TextButton onClick={() => setTyped(name)}>Rename</TextButton>
        </>
      )}
    </div>
  );
}
