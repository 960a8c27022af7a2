import { ExternalLink } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { accountDisplayName } from '../account/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Avatar, Button, ConfirmDialog, Panel, Row, RowCard } from '../kit/index.ts';
import { openPage } from '../openPage.ts';
import { PRIVACY_POLICY_URL, TERMS_URL } from '../product/index.ts';
import { useAuthState } from '../state/index.ts';

const LEGAL_PAGES = [
  { label: 'Privacy policy', url: PRIVACY_POLICY_URL },
  { label: 'Terms of service', url: TERMS_URL },
];

function showFailure(what: string, error: unknown): void {
  console.error(`[AccountTab] Failed to ${what}:`, error);
  toast.error(`Couldn't ${what}. Try again.`);
}

function IdentityRow({ onLeave }: { onLeave: () => void }) {
  const { isAuthenticated, user, login, logout } = useAuthState();
  const [isBusy, setBusy] = useState(false);
  if (!isAuthenticated) {
    const signIn = () => {
      onLeave();
      login();
    };
    return (
      <Row
        icon={<Avatar name="?" className="size-10" />}
        label="Not signed in"
        description="Nothing is recorded until you sign in."
        control={
          <Button look="primary" onClick={signIn}>
            Sign in
          </Button>
        }
      />
    );
  }
  const signOut = async () => {
    setBusy(true);
    await logout().then(onLeave, (error) => showFailure('sign out', error));
    setBusy(false);
  };
  const name = accountDisplayName(user?.user_metadata?.full_name, user?.email);
  return (
    <Row
      icon={<Avatar name={name} url={user?.user_metadata?.avatar_url} className="size-10" />}
      label={name}
      description={user?.email}
      control={
        <Button busy={isBusy} onClick={signOut}>
          Sign out
        </Button>
      }
    />
  );
}

/** `onLeave` makes room for the dialog to sign in. */
export function AccountTab({ onLeave }: { onLeave: () => void }) {
  const [isAsking, setAsking] = useState(false);
  const reset = () =>
    desktopApi()
      ?.resetOnboarding()
      .catch((error) => showFailure('reset the onboarding', error));
  return (
    <Panel title="Account" description="Who you are, app reset, and legal.">
      <RowCard>
        <IdentityRow onLeave={onLeave} />
        <Row
          label="Reset onboarding"
          description="Restart the getting-started flow next time you open the app."
          control={<Button onClick={() => setAsking(true)}>Reset</Button>}
        />
      </RowCard>
      <RowCard>
        {LEGAL_PAGES.map(({ label, url }) => (
          <Row
            key={label}
            label={label}
            control={
              <Button aria-label={`Open ${label}`} icon={<ExternalLink />} onClick={() => openPage(url)}>
                Open
              </Button>
            }
          />
        ))}
      </RowCard>
      {isAsking && (
        <ConfirmDialog
          title="Reset onboarding"
          question="This will restart the app and show the onboarding flow. Continue?"
          confirmLabel="Continue"
          onConfirm={reset}
          onClose={() => setAsking(false)}
        />
      )}
    </Panel>
  );
}
