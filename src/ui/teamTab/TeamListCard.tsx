import { pluralize } from '@workmosaic/shared';
import { ChevronRight, Plus } from 'lucide-react';
import { Button, RowCard } from '../kit/index.ts';
import type { TeamEntry } from '../state/index.ts';
import { KEYCHAIN_UNAVAILABLE_MESSAGE, RoleChip, TeamLogo } from '../teams/index.ts';
import { CardHeading } from './cards.tsx';
import { managerView, ownerOf } from './managerView.ts';

function teamRowSummary({ owned, managed }: TeamEntry): string {
  if (owned) return pluralize(owned.members.length, 'member');
  if (!managed) return 'You share your timeline';
  return {
    reading: 'You manage this team',
    no_keychain: KEYCHAIN_UNAVAILABLE_MESSAGE,
    waiting: `Waiting for ${ownerOf(managed)} to confirm`,
    not_set_up: 'Set up this computer',
  }[managerView(managed)];
}

interface TeamListCardProps {
  entries: readonly TeamEntry[];
  onPick: (teamId: string) => void;
  onNew?: () => void;
}

export function TeamListCard({ entries, onPick, onNew }: TeamListCardProps) {
  return (
    <RowCard>
      <CardHeading title="Your teams">{pluralize(entries.length, 'team')}</CardHeading>
      {entries.map((entry) => (
        <button
          key={entry.team_id}
          type="button"
          onClick={() => onPick(entry.team_id)}
          className="flex w-full items-center gap-3 px-4 py-3 text-left -outline-offset-2 last:rounded-b-card hover:bg-hover"
        >
          <TeamLogo name={entry.name} logoUrl={entry.logo_url} size={36} />
          <span className="min-w-0 flex-1">
            <span className="flex items-center gap-2">
              <span className="truncate font-medium">{entry.name}</span>
              {entry.owned && <RoleChip tone="orange">Owner</RoleChip>}
              {entry.managed && (
                <RoleChip tone={entry.managed.status === 'active' ? 'muted' : 'amber'}>Manager</RoleChip>
              )}
              {entry.membership && <RoleChip>Member</RoleChip>}
            </span>
            <span className="block text-12 text-soft">{teamRowSummary(entry)}</span>
          </span>
          <ChevronRight aria-hidden className="size-4 shrink-0 text-faint" />
        </button>
      ))}
      {onNew && (
        <div className="px-2 py-2">
          <Button look="quiet" icon={<Plus />} onClick={onNew}>
            New team
          </Button>
        </div>
      )}
    </RowCard>
  );
}
