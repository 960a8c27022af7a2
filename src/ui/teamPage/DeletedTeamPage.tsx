import { UserRoundX } from 'lucide-react';
import { Button, Card, Notice, PageHeader } from '../kit/index.ts';
import { explainCleanup, useConfirmation } from '../teams/index.ts';

export function DeletedTeamPage({ onDone }: { onDone: () => unknown }) {
  const { ask, dialog } = useConfirmation();
  const remove = () =>
    ask({
      title: 'Remove local team data?',
      text: 'This deletes the ingested team database and the team key from this machine. It cannot be undone.',
      confirmLabel: 'Remove',
      destructive: true,
      call: (teams) => teams.cleanupLocal(),
      explain: explainCleanup,
      onDone,
    });
  const action = (
    <Button look="danger" onClick={remove}>
      Remove local team data
    </Button>
  );
  return (
    <div className="page-frame max-w-300">
      <PageHeader title="Team" detail="This team no longer exists" />
      <Card>
        <Notice icon={<UserRoundX />} title="This team was deleted" action={action}>
          The team was deleted from another machine, but its key and ingested data are still on this one. You
          can remove them - this clears the local team database and key, and cannot be undone.
        </Notice>
      </Card>
      {dialog}
    </div>
  );
}
