import { Circle, CircleCheck } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { toast } from 'sonner';
import type { OwnedTeam, TeamKeyHealth } from '../../bridge/channels/teams.ts';
import { Button, Popover, Row, RowCard, TextField } from '../kit/index.ts';
import {
  KEYCHAIN_UNAVAILABLE_MESSAGE,
  StatusDot,
  scrollToTeamSection,
  TEAM_SECTION_IDS,
  useTeamAction,
} from '../teams/index.ts';
import { CardHeading } from './cards.tsx';
import type { RefreshProps } from './refresh.ts';

export function TeamSetupChecklist(props: { owned: OwnedTeam; myId?: string; onInviteMembers: () => void }) {
  const { members, invites, managers, context } = props.owned;
  const hasOthers =
    members.some(({ user_id }) => user_id !== props.myId) || invites.length + managers.length > 0;
  const items = [
    { label: 'Invite your team', isDone: hasOthers, act: props.onInviteMembers },
    {
      label: 'Add team context',
      isDone: Boolean(context?.trim()),
      act: () => scrollToTeamSection(TEAM_SECTION_IDS.context),
    },
  ];
  const done = items.filter(({ isDone }) => isDone).length;
  if (done === items.length) return null;
  return (
    <RowCard>
      <CardHeading title="Set up your team">{`${done} of ${items.length} done`}</CardHeading>
      <div className="grid grid-cols-2 gap-2 p-2">
        {items.map(({ label, isDone, act }) =>
          isDone ? (
            <span key={label} className="flex h-8 items-center gap-1.5 px-2 text-faint line-through">
              <CircleCheck role="img" aria-label="Done" className="size-4 text-good" />
              {label}
            </span>
          ) : (
            <Button
              key={label}
              look="quiet"
              icon={<Circle />}
              className="justify-start! px-2! text-text"
              onClick={act}
            >
              {label}
            </Button>
          ),
        )}
      </div>
    </RowCard>
  );
}

const KEY_WARNINGS = {
  missing: "This computer doesn't have the team key.",
  stale: "This computer's team key is out of date.",
  keychain_unavailable: KEYCHAIN_UNAVAILABLE_MESSAGE,
};

export function KeyWarning({ keyHealth, onFix }: { keyHealth: TeamKeyHealth | null; onFix: () => void }) {
  if (!keyHealth || keyHealth === 'ok') return null;
  return (
    <RowCard>
      <Row
        icon={<StatusDot tone="amber" />}
        label={KEY_WARNINGS[keyHealth]}
        control={keyHealth !== 'keychain_unavailable' && <Button onClick={onFix}>Fix</Button>}
      />
    </RowCard>
  );
}

export function AddManagerPopover({ owned, onRefresh }: RefreshProps & { owned: OwnedTeam }) {
  const [typed, setTyped] = useState('');
  const { run, busy } = useTeamAction({ toasts: true });
  const address = typed.trim();
  const invite = (event: FormEvent) => {
    event.preventDefault();
    void run({
      name: 'manager_invited',
      call: (teams) => teams.inviteManager(owned.team_id, address),
      onDone({ emailed }) {
        setTyped('');
        toast.success(
          emailed ? `Invite sent to ${address}.` : 'Invited. Ask them to open Settings > Team in Workmosaic.',
        );
        return onRefresh();
      },
    });
  };
  return (
    <Popover label="Add a manager" align="end" className="w-88" trigger={<Button>Add a manager</Button>}>
      <h4 className="font-medium">Add a manager</h4>
      <p className="mt-0.5 text-12 text-soft">
        Managers see everyone's timelines, can invite members, and can't change the team.
      </p>
      <form onSubmit={invite} className="mt-3 grid grid-cols-[1fr_auto] items-center gap-2">
        <TextField
          label="The manager's email address"
          hideLabel
          inputMode="email"
          placeholder="name@company.com"
          maxLength={320}
          value={typed}
          readOnly={busy}
          onChange={(event) => setTyped(event.target.value)}
        />
        <Button type="submit" look="primary" busy={busy} disabled={!address}>
          {busy ? 'Inviting...' : 'Invite'}
        </Button>
      </form>
    </Popover>
  );
}
