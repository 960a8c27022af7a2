import { PersonStanding } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { SetupItem } from '../../bridge/channels/support.ts';
import { captureEvent } from '../analytics/index.ts';
import { BrowserIcon, openInstallPage } from '../browsers/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { PermissionPrompt } from '../permissions/index.ts';
import { describeGap, useExtensionCatalogue } from './browserGaps.ts';

/** The gap that the background process wants fixed. A push is newer than the answer to the first question. */
function useSetupItems() {
  const [items, setItems] = useState<SetupItem[]>();
  useEffect(() => {
    const setup = desktopApi()?.setup;
    setup?.getItems().then(
      (answer) => setItems((pushed) => pushed ?? answer?.items),
      () => undefined,
    );
    return setup?.onItems((push) => setItems(push?.items ?? []));
  }, []);
  return { item: items?.at(0), clear: () => setItems([]) };
}

/** Notes that the person acted, which snoozes the item, whether or not the place to act in has opened. */
async function leadTo(opening: Promise<unknown> | undefined): Promise<void> {
  await opening?.catch(() => undefined);
  await desktopApi()?.setup.actionTaken();
}

interface SetupWindowPromptProps {
  suspended?: boolean;
  onOpenChange(open: boolean): void;
}

/** Asks a member of a team for one thing at a time. */
export function SetupWindowPrompt({ suspended = false, onOpenChange }: SetupWindowPromptProps) {
  const { item, clear } = useSetupItems();
  const catalogue = useExtensionCatalogue(item?.kind === 'browser');
  const isOpen = item !== undefined && !suspended;
  useEffect(() => onOpenChange(isOpen), [isOpen, onOpenChange]);
  if (!isOpen) return null;

  const answer = (event: Record<string, string>, act: () => Promise<unknown> | undefined) => () => {
    clear();
    captureEvent('setup_window_action', event);
    act()?.catch((error) => console.error('[SetupWindowPrompt]', error));
  };
  const onDismiss = answer({ item: 'dismiss' }, () => desktopApi()?.setup.dismiss());
  if (item.kind === 'accessibility') {
    const onClick = answer({ item: 'accessibility' }, () =>
      leadTo(desktopApi()?.openSystemPreferences('accessibility')),
    );
    return (
      <PermissionPrompt
        title="Turn on Accessibility"
        body="Workmosaic needs it to read window titles."
        icon={<PersonStanding />}
        primary={{ label: 'Open Settings', onClick }}
        onDismiss={onDismiss}
      />
    );
  }

  // The button's words depend on the catalogue.
  if (!catalogue) return null;
  const { browser, displayName, iconSrc, safari, store } = describeGap(item, catalogue);
  const onClick = answer({ item: 'browser', browser }, () =>
    store ? leadTo(openInstallPage(store)) : desktopApi()?.setup.openExtensions(),
  );
  return (
    <PermissionPrompt
      title={safari ? 'Turn on the Safari extension' : `Install the ${displayName} extension`}
      body={`Workmosaic can't see sites you visit in ${displayName}.`}
      icon={<BrowserIcon src={iconSrc} />}
      primary={{ label: store ? 'Install' : 'Show me how', onClick }}
      onDismiss={onDismiss}
    />
  );
}
