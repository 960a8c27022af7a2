import { Users } from 'lucide-react';
import { Notice, PageHeader } from '../kit/index.ts';

export function TeamPage(_props: { routeTeamId?: string }) {
  return (
    <div className="mx-auto flex min-h-full max-w-230 flex-col px-8 pt-2 pb-8">
      <PageHeader title="Team" />
      <div className="grid flex-1 place-items-center">
        <Notice icon={<Users />} title="No team yet">
          The days that people share with you will appear here.
        </Notice>
      </div>
    </div>
  );
}
