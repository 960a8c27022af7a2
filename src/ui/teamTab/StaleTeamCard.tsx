import type { TeamsState } from '../../bridge/channels/teams.ts';
import { Button, Row, RowCard } from '../kit/index.ts';
import { explainCleanup, useConfirmation } from '../teams/index.ts';
import type { RefreshProps } from './refresh.ts';

/** Nothing removes a team's key by itself: it may be another account's only copy. */
export function StaleTeamCard({
  team,
  onRefresh,
}: RefreshProps & { team: TeamsState['staleOwnerTeams'][number] }) {
  const { ask, dialog } = useConfirmation();
  const name = team.name || 'A team';
  const remove = () =>
    ask({
      title: `Remove ${name}'s local data?`,
      text: "This deletes the team's ingested data and key from this computer. It cannot be undone.",
      confirmLabel: 'Remove',
      destructive: true,
      name: 'stale_team_removed',
      call: (teams) => teams.cleanupTeam(team.team_id),
      explain: explainCleanup,
      onDone: onRefresh,
    });
  return (
    <RowCard>
      <Row
        label={`${name} no longer exists for this account`}
        description="Its data and key are still on this computer. The team was deleted from another computer, or it belongs to another account that signed in here."
        control={
          <Button look="danger" onClick={remove}>
            Remove local data
          </Button>
        }
      />
      {dialog}
    </RowCard>
  );
}
