import { Hourglass, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, Card } from '../kit/index.ts';
import { useLayoutModals } from '../navigation/index.ts';
import type { TeamEntry } from '../state/index.ts';
import { KEYCHAIN_UNAVAILABLE_MESSAGE } from '../teams/index.ts';

function Banner({ calm, action, children }: { calm?: boolean; action?: ReactNode; children: ReactNode }) {
  return (
    <Card
      role={calm ? 'status' : 'alert'}
      className="flex min-h-14 items-center gap-3 py-3 [&>svg]:size-4 [&>svg]:shrink-0"
    >
      {calm ? (
        <Hourglass aria-hidden className="text-soft" />
      ) : (
        <TriangleAlert aria-hidden className="text-warn" />
      )}
      <p className="flex-1 text-soft [&_b]:font-medium [&_b]:text-text">{children}</p>
      {action}
    </Card>
  );
}

export const hasKeyProblem = (entry?: TeamEntry): boolean =>
  entry?.keyHealth === 'missing' || entry?.keyHealth === 'stale';

export function KeyBanner({ entry }: { entry?: TeamEntry }) {
  const modals = useLayoutModals();
  if (entry?.keyHealth === 'keychain_unavailable') return <Banner>{KEYCHAIN_UNAVAILABLE_MESSAGE}</Banner>;
  if (!hasKeyProblem(entry)) return null;
  return (
    <Banner
      action={<Button onClick={() => modals.openModal('settings', { tab: 'team' })}>Open Settings</Button>}
    >
      <b>Team key problem.</b> New member bundles can't be decrypted, so nothing new is being ingested - the
      team may look quieter than it is.{' '}
      {entry?.owned ? 'Rotate the key to recover.' : 'Set up this computer again in Settings.'}
    </Banner>
  );
}

export function ReadFailureBanner() {
  return (
    <Banner>
      <b>Can't read the team data on this machine.</b> The local team database failed to open. Try restarting
      the app; if this persists, use Help to report it.
    </Banner>
  );
}

export function WaitingBanner(props: { memberCount: number; isRefreshing: boolean; onRefresh: () => void }) {
  const action = (
    <Button disabled={props.isRefreshing} onClick={props.onRefresh}>
      Refresh now
    </Button>
  );
  return (
    <Banner calm action={action}>
      {props.memberCount === 1 ? 'Your member has' : `${props.memberCount} members have`} joined; no activity
      has landed yet. Their apps push every 15 minutes while running.
    </Banner>
  );
}
