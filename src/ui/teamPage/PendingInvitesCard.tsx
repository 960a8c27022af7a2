import { toast } from 'sonner';
import type { PendingInvite } from '../../bridge/channels/teams.ts';
import { Button } from '../kit/index.ts';
import { TeamAvatar, useTeamAction, withReason } from '../teams/index.ts';
import { formatLongDate } from '../time/index.ts';
import { SectionCard } from './SectionCard.tsx';

interface ChangeProps {
  /** Completes when the invitations have been read again. */
  onChanged: () => Promise<unknown>;
}

export function PendingInvitesCard({
  invites,
  onChanged,
}: ChangeProps & { invites: readonly PendingInvite[] }) {
  if (invites.length === 0) return null;
  return (
    <SectionCard title="Invited, not on the team yet">
      <ul className="py-2">
        {invites.map((invite) => (
          <InviteRow key={invite.id} invite={invite} onChanged={onChanged} />
        ))}
      </ul>
    </SectionCard>
  );
}

function InviteRow({
  invite: { id, email, invited_at, emailed_at },
  onChanged,
}: ChangeProps & { invite: PendingInvite }) {
  const { run, running, busy } = useTeamAction({ toasts: true });
  const resend = () =>
    run({
      name: 'invite_resent',
      call: (teams) => teams.resendMemberInvite(id),
      explain: withReason("Couldn't resend."),
      onDone({ sent }) {
        toast(sent ? 'Invite sent again.' : 'Already sent today. Try again tomorrow.');
        return onChanged();
      },
    });
  const revoke = () =>
    run({
      name: 'invite_revoked',
      call: (teams) => teams.revokeMemberInvite(id),
      explain: withReason("Couldn't revoke."),
      onDone: onChanged,
    });
  return (
    <li className="flex min-h-12 items-center gap-2 px-4">
      <TeamAvatar className="size-8 border border-faint border-dashed">
        {[...email][0]?.toUpperCase()}
      </TeamAvatar>
      <div className="ml-1 min-w-0 flex-1">
        <div className="truncate font-medium">{email}</div>
        <div className="text-12 text-soft">
          Invited {formatLongDate(invited_at)}
          {!emailed_at && ' · email not sent'}
        </div>
      </div>
      <Button
        size="small"
        aria-label={`Resend to ${email}`}
        busy={running === 'invite_resent'}
        disabled={busy}
        onClick={resend}
      >
        Resend
      </Button>
      <Button
        size="small"
        aria-label={`Revoke for ${email}`}
        look="danger"
        busy={running === 'invite_revoked'}
        disabled={busy}
        onClick={revoke}
      >
        Revoke
      </Button>
    </li>
  );
}
