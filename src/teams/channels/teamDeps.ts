import { failed, type Outcome } from '@workmosaic/shared';
import { z } from 'zod';
import type { StringEncryption } from '../../platform/platform.ts';
import { resolveTimezone } from '../../utils/dayInTz.ts';
import type { Slots } from '../../utils/slots.ts';
import { createKeyStores } from '../keys/keyStore.ts';
import { defaultDisplayName } from '../member/displayName.ts';
import type { DaySources } from '../member/ownDays.ts';
import type { TeamPlaces } from '../store/localWipe.ts';
import { isAnotherAccounts } from '../store/readTeamFile.ts';
import { type Answer, createTeamClient } from '../teamClient.ts';
import { teamFile } from '../teamFiles.ts';
import type { TeamAccount, TeamLoops } from '../teamLoops.ts';

export type TeamsHandlerDeps = DaySources &
  TeamPlaces & {
    services: Slots<{
      authManager: TeamAccount;
      settingsManager: { getSettings(): { timezone?: unknown } };
      teamLoops: Omit<TeamLoops, 'userId'>;
    }>;
    restartTeamLoops(): void;
    secrets: StringEncryption;
    now(): number;
  };

export type TeamDeps = ReturnType<typeof createTeamDeps>;

/** An id, a name or an address as a page sends it. The backend decides whether its value is right. */
export const TextArgument = z.coerce
  .string()
  .nullish()
  .catch('')
  .transform((given) => given ?? '');

/** What the handlers of all team channels share. */
export function createTeamDeps(deps: TeamsHandlerDeps) {
  const user = () => deps.services.authManager?.getCurrentUser();

  /** The path of a team's store; empty where the signed-in account has none. */
  function storeFile(teamId?: string | null): string {
    const file = teamFile(deps.userDataDir, teamId);
    return isAnotherAccounts(file, user()?.id) ? '' : file;
  }

  /** Has a change take effect now, and not with the next regular pass a quarter of an hour later. */
  function kickLoops(): void {
    void deps.services.teamLoops?.kickPusher();
    void deps.services.teamLoops?.kickIngest();
  }

  return {
    ...deps,
    ...createKeyStores(deps.userDataDir, deps.secrets),
    user,
    storeFile,
    kickLoops,
    /** Made anew for each request, whose calls then all go out under the same person's session. */
    client: () =>
      createTeamClient({ authManager: deps.services.authManager, userId: user()?.id, now: deps.now }),
    ownName: () => defaultDisplayName(user()),
    timezone: () => resolveTimezone(deps.services.settingsManager?.getSettings()),

    /** Waits for a change, and has the loops act on it if it succeeded. */
    async kickLoopsAfter<Reply extends Outcome>(change: Promise<Reply>): Promise<Reply> {
      const reply = await change;
      if (reply.success) kickLoops();
      return reply;
    },
  };
}

/** The outcome of a call without its data, for which the page has no use. */
export async function outcomeOf(call: Promise<Outcome>): Promise<Outcome> {
  const answer = await call;
  return answer.success ? { success: true } : answer;
}

/** The outcome of a call with the fields of its data, as the page gets them. */
export async function fieldsOf<Data extends object>(call: Promise<Answer<Data>>): Promise<Outcome<Data>> {
  const answer = await call;
  return answer.success ? { ...answer.data, success: true } : answer;
}

/** Pages get an error as a refusal: handlers never throw. */
export const catchFailure = <Reply>(reply: Promise<Reply>) => reply.catch(failed);
