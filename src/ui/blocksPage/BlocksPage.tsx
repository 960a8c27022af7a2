import { Ban } from 'lucide-react';
import { Notice, PageHeader } from '../kit/index.ts';

export function BlocksPage() {
  return (
    <div className="mx-auto flex min-h-full max-w-230 flex-col px-8 pt-2 pb-8">
      <PageHeader title="Blocks" />
      <div className="grid flex-1 place-items-center">
        <Notice icon={<Ban />} title="Nothing is blocked">
          Sites and apps that distract you will be listed here, with what was held back and when.
        </Notice>
      </div>
    </div>
  );
}
