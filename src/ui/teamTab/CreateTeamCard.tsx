import { type FormEvent, useState } from 'react';
import { Button, Row, RowCard, TextField } from '../kit/index.ts';
import { ErrorLine, KEYCHAIN_UNAVAILABLE_MESSAGE, useTeamAction } from '../teams/index.ts';
import type { RefreshProps } from './refresh.ts';

const TEAM_NAME_MAX = 80;

export function CreateTeamCard({ keychainBlocked, onRefresh }: RefreshProps & { keychainBlocked: boolean }) {
  const [name, setName] = useState('');
  const { run, busy, error } = useTeamAction();
  const create = (event: FormEvent) => {
    event.preventDefault();
    if (!name.trim()) return;
    void run({ name: 'created', call: (teams) => teams.createTeam(name.trim()), onDone: onRefresh });
  };
  return (
    <RowCard>
      <Row
        label="Create a team"
        description={
          keychainBlocked
            ? KEYCHAIN_UNAVAILABLE_MESSAGE
            : 'You become the team owner: members share their timelines with you.'
        }
      >
        <form onSubmit={create} className="grid grid-cols-[1fr_auto] items-center gap-2">
          <TextField
            label="Team name"
            hideLabel
            placeholder="Team name"
            maxLength={TEAM_NAME_MAX}
            value={name}
            disabled={busy || keychainBlocked}
            onChange={(event) => setName(event.target.value)}
          />
          <Button type="submit" look="primary" busy={busy} disabled={keychainBlocked || !name.trim()}>
            {busy ? 'Creating...' : 'Create'}
          </Button>
        </form>
        <ErrorLine>{error}</ErrorLine>
      </Row>
    </RowCard>
  );
}
