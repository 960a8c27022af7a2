import { dayKeyInZone, messageOf, type Outcome, type Settings } from '@workmosaic/shared';
import { z } from 'zod';
import type { ProfileView } from '../bridge/channels/finishedDays.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { AppWindow, ChannelRegistry } from '../platform/platform.ts';
import { type Account, signedInUser } from '../stats/index.ts';
import { resolveTimezone } from '../utils/dayInTz.ts';
import type { Slots } from '../utils/slots.ts';
import type { ProfileStore } from './profile.ts';
import { answerSuggestion, editEntry, profileView, removeEntry, undoLast } from './profileActions.ts';
import type { ProfileRunner } from './profileRunner.ts';

export interface ProfileHandlerDeps {
  now: () => number;
  services: Slots<{
    userContextStore: ProfileStore;
    authManager: Pick<Account, 'getSession'>;
    settingsManager: { getSettings(): Partial<Settings> | null };
    profileRunner: Pick<ProfileRunner, 'run'>;
  }>;
  getMainWindow(): Pick<AppWindow, 'push'> | null;
}

type ProfileChannel = `profile:${'get' | 'answer' | 'undo' | 'edit' | 'remove' | 'runNow'}`;

const notFound = () => ({ success: false, error: 'not_found' }) as const;

export function registerProfileHandlers(registry: ChannelRegistry, deps: ProfileHandlerDeps) {
  return registerHandlers<ProfileChannel, unknown>(registry, {
    'profile:get': () => readView(deps),
    'profile:answer': {
      args: [z.object({ id: z.string(), yes: z.coerce.boolean() })],
      refuse: notFound,
      handle: (_sender, answer) =>
        changeProfile(deps, (store, userId, today) => answerSuggestion(store, userId, { ...answer, today })),
    },
    'profile:undo': () => changeProfile(deps, undoLast),
    'profile:edit': {
      args: [z.object({ entryId: z.string(), text: z.string().catch('') })],
      refuse: notFound,
      handle: (_sender, edit) =>
        changeProfile(deps, (store, userId, today) => editEntry(store, userId, { ...edit, today })),
    },
    'profile:remove': {
      args: [z.object({ entryId: z.string() })],
      refuse: notFound,
      handle: (_sender, { entryId }) =>
        changeProfile(deps, (store, userId, today) => removeEntry(store, userId, { entryId, today })),
    },
    'profile:runNow': () => {
      const [runner, user] = [deps.services.profileRunner, signedInUser(deps.services.authManager)];
      return runner && user ? runner.run(user.id, { force: true }) : { ran: false, reason: 'unavailable' };
    },
  });
}

function readView({ services }: ProfileHandlerDeps): ProfileView {
  const [store, user] = [services.userContextStore, signedInUser(services.authManager)];
  try {
    if (store && user) return profileView(store, user.id);
  } catch (error) {
    console.error('[profile] read failed:', messageOf(error));
  }
  return { entries: [], pending: [], canUndo: false };
}

/** Runs an action on the person's profile, and tells the pages, as more than one of them may show it. */
function changeProfile<Details>(
  deps: ProfileHandlerDeps,
  action: (store: ProfileStore, userId: string, today: string) => Outcome<Details>,
): Outcome<Details> {
  const [store, user] = [deps.services.userContextStore, signedInUser(deps.services.authManager)];
  if (!store || !user) return { success: false, error: 'unavailable' };
  try {
    const today = dayKeyInZone(deps.now(), resolveTimezone(deps.services.settingsManager?.getSettings()));
    const outcome = action(store, user.id, today);
    if (outcome.success) deps.getMainWindow()?.push('profile:changed');
    return outcome;
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}
