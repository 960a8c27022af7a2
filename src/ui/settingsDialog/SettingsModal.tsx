import type { ReactNode } from 'react';
import { accountDisplayName } from '../account/index.ts';
import { Button, Dialog, Segments } from '../kit/index.ts';
import { THEME_OPTIONS } from '../settings/index.ts';
import { useAuthState, usePersonalizationState } from '../state/index.ts';

interface SettingsModalProps {
  isOpen: boolean;
  onClose: () => void;
  initialTab?: string;
}

function Row(props: { title: string; detail?: string; children: ReactNode }) {
  return (
    <section className="flex items-center gap-4 border-line border-t py-4 first:border-0 first:pt-1">
      <div className="min-w-0 flex-1">
        <h3 className="truncate font-medium">{props.title}</h3>
        {props.detail && <p className="truncate text-soft">{props.detail}</p>}
      </div>
      {props.children}
    </section>
  );
}

/** How the program looks, and whose account it uses; everything else runs with its defaults. */
export function SettingsModal({ isOpen, onClose }: SettingsModalProps) {
  const auth = useAuthState();
  const personalization = usePersonalizationState();
  const { user } = auth;
  const leave = (act: () => unknown) => () => {
    onClose();
    void act();
  };
  return (
    <Dialog open={isOpen} onClose={onClose} title="Settings">
      <Row title="Appearance" detail="How Workmosaic looks">
        <Segments
          label="Appearance"
          value={personalization.theme}
          options={THEME_OPTIONS.map(({ value, label, icon: Icon }) => ({
            value,
            label: (
              <span className="flex items-center gap-1.5">
                <Icon aria-hidden className="size-3.5" />
                {label}
              </span>
            ),
          }))}
          onChange={(theme) => void personalization.setTheme(theme).catch(() => undefined)}
        />
      </Row>
      {user ? (
        <Row title={accountDisplayName(user.user_metadata?.full_name, user.email)} detail={user.email}>
          <Button onClick={leave(() => auth.logout().catch(() => undefined))}>Sign out</Button>
        </Row>
      ) : (
        <Row title="Not signed in" detail="Sign in to sync settings across devices.">
          <Button onClick={leave(() => auth.login())}>Sign in</Button>
        </Row>
      )}
    </Dialog>
  );
}
