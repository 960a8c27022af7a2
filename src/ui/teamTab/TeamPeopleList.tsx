import { UserRound } from 'lucide-react';
import type { ReactNode } from 'react';
import type { TeamManager, TeamMember } from '../../bridge/channels/teams.ts';
import { Button, Code, RowCard } from '../kit/index.ts';
import {
  ActivitySparkline,
  memberPresence,
  OptionsMenu,
  RoleChip,
  StatusDot,
  TeamAvatar,
} from '../teams/index.ts';
import { formatShortDate } from '../time/index.ts';
import { CardHeading } from './cards.tsx';
import { useTeamWeekActivity } from './useTeamWeekActivity.ts';

const NO_ACTIVITY = [0, 0, 0, 0, 0, 0, 0];

/** The owner's own data and actions. */
export interface OwnerActions {
  myId: string | undefined;
  myName: string;
  myAvatar: string | null | undefined;
  managers: readonly TeamManager[];
  /** The id of the manager whose request runs, or the owner's own while they join. */
  busyId: string | null;
  includeMe(): void;
  previewMine(): void;
  stopSharingMine(): void;
  makeManager(member: TeamMember): void;
  removeMember(member: TeamMember): void;
  /** Absent when there is no other team to move the member to. */
  reassignMember?(member: TeamMember): void;
  confirmManager(manager: TeamManager): void;
  removeManager(manager: TeamManager): void;
}

interface TeamPeopleListProps {
  teamId: string;
  people: readonly TeamMember[];
  owner?: OwnerActions;
}

export function TeamPeopleList({ teamId, people, owner }: TeamPeopleListProps) {
  const activity = useTeamWeekActivity(teamId);
  const me = people.find(({ user_id }) => user_id === owner?.myId);
  const ordered = me ? [me, ...people.filter((person) => person !== me)] : people;
  const isMember = ({ user_id }: TeamManager) => people.some((person) => person.user_id === user_id);
  return (
    <RowCard>
      <CardHeading title="People">
        <span className={owner && 'pr-9'}>Last 7 days</span>
      </CardHeading>
      {!owner && people.length === 0 && (
        <p className="px-4 py-3 text-soft">No one has joined yet. Invite members from the Team page.</p>
      )}
      <ul className="divide-y divide-line empty:hidden">
        {owner && !me && <UnsharedOwnerRow owner={owner} />}
        {ordered.map((person) => (
          <MemberRow
            key={person.user_id}
            person={person}
            days={activity.size ? (activity.get(person.user_id) ?? NO_ACTIVITY) : undefined}
            owner={owner}
          />
        ))}
        {owner?.managers
          .filter((manager) => !isMember(manager))
          .map((manager) => (
            <ManagerRow key={manager.id} manager={manager} owner={owner} />
          ))}
      </ul>
    </RowCard>
  );
}

function PersonRow(props: {
  avatar: ReactNode;
  name: string;
  chip: ReactNode;
  status: ReactNode;
  children: ReactNode;
}) {
  return (
    <li className="flex items-center gap-3 px-4 py-2.5">
      {props.avatar}
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <span title={props.name} className="truncate font-medium">
            {props.name}
          </span>
          {props.chip}
        </div>
        <div className="text-12 text-soft">{props.status}</div>
      </div>
      <div className="flex shrink-0 items-center gap-2">{props.children}</div>
    </li>
  );
}

const ownerChip = <RoleChip tone="orange">Owner</RoleChip>;

function roleChip(manager?: TeamManager): ReactNode {
  if (!manager) return <RoleChip>Member</RoleChip>;
  return manager.status === 'active' ? (
    <RoleChip>Manager</RoleChip>
  ) : (
    <RoleChip tone="amber">Manager, pending</RoleChip>
  );
}

function managerStatus({ status, code, confirmed_at }: TeamManager): ReactNode {
  if (status === 'invited') return 'Invited as a manager';
  if (status === 'active') return `Manager since ${formatShortDate(confirmed_at)}`;
  return (
    <>
      Accepted. Check that their screen shows{' '}
      <span className="whitespace-nowrap text-text">
        <Code>{code}</Code>
      </span>
      , then confirm.
    </>
  );
}

function Presence({ person }: { person: TeamMember }) {
  const { tone, text } = memberPresence(person);
  return (
    <span className="flex items-center gap-1.5">
      <StatusDot tone={tone} />
      {text}
    </span>
  );
}

function ConfirmButton({ manager, owner }: { manager?: TeamManager; owner?: OwnerActions }) {
  if (!owner || manager?.status !== 'accepted') return null;
  const isBusy = owner.busyId === manager.id;
  return (
    <Button
      size="small"
      busy={isBusy}
      disabled={owner.busyId !== null}
      onClick={() => owner.confirmManager(manager)}
    >
      {isBusy ? 'Confirming...' : 'Confirm'}
    </Button>
  );
}

function UnsharedOwnerRow({ owner }: { owner: OwnerActions }) {
  return (
    <PersonRow
      avatar={<TeamAvatar id={owner.myId} name={owner.myName} src={owner.myAvatar} />}
      name="You"
      chip={ownerChip}
      status="Your own time isn't shared"
    >
      <Button
        size="small"
        busy={owner.busyId === owner.myId}
        disabled={owner.busyId !== null}
        onClick={owner.includeMe}
      >
        Include me
      </Button>
    </PersonRow>
  );
}

function MemberRow({ person, days, owner }: { person: TeamMember; days?: number[]; owner?: OwnerActions }) {
  const { user_id, display_name, avatar_url } = person;
  const isMe = user_id === owner?.myId;
  const manager = owner?.managers.find((each) => each.user_id === user_id);
  return (
    <PersonRow
      avatar={
        <TeamAvatar id={user_id} name={display_name} src={avatar_url ?? (isMe ? owner.myAvatar : null)} />
      }
      name={isMe ? `${display_name} (you)` : display_name}
      chip={isMe ? ownerChip : roleChip(manager)}
      status={manager && manager.status !== 'active' ? managerStatus(manager) : <Presence person={person} />}
    >
      <ConfirmButton manager={manager} owner={owner} />
      <ActivitySparkline days={days} />
      {owner && (
        <OptionsMenu
          label={`Options for ${display_name}`}
          items={isMe ? ownItems(owner) : memberItems(owner, person, manager)}
        />
      )}
    </PersonRow>
  );
}

const ownItems = (owner: OwnerActions) => [
  { label: "See what's shared", onSelect: owner.previewMine },
  { label: 'Stop sharing my time', danger: true, onSelect: owner.stopSharingMine },
];

const memberItems = (owner: OwnerActions, person: TeamMember, manager?: TeamManager) => [
  manager
    ? { label: 'Remove as manager', onSelect: () => owner.removeManager(manager) }
    : { label: 'Make manager', onSelect: () => owner.makeManager(person) },
  owner.reassignMember && { label: 'Reassign to...', onSelect: () => owner.reassignMember?.(person) },
  { label: 'Remove from team', danger: true, onSelect: () => owner.removeMember(person) },
];

/** A manager who is no member, or has no account yet. */
function ManagerRow({ manager, owner }: { manager: TeamManager; owner: OwnerActions }) {
  const label = manager.status === 'invited' ? 'Cancel invite' : 'Remove as manager';
  return (
    <PersonRow
      avatar={
        <TeamAvatar src={manager.avatar_url}>
          <UserRound />
        </TeamAvatar>
      }
      name={manager.email}
      chip={roleChip(manager)}
      status={managerStatus(manager)}
    >
      <ConfirmButton manager={manager} owner={owner} />
      <OptionsMenu
        label={`Options for ${manager.email}`}
        disabled={owner.busyId === manager.id}
        items={[{ label, danger: true, onSelect: () => owner.removeManager(manager) }]}
      />
    </PersonRow>
  );
}
