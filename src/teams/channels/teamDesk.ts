import { failed, type Outcome } from '@workmosaic/shared';
import { z } from 'zod';
import type { StringEncryption } from '../../platform/platform.ts';
import { resolveTimezone } from '../../utils/dayInTz.ts';
import { createKeyStores } from '../keys/keyStore.ts';
import { defaultDisplayName } from '../member/displayName.ts';
import type { DaySources } from '../member/ownDays.ts';
import type { TeamPlaces } from '../store/localWipe.ts';
import { isAnotherAccounts } from '../store/readTeamFile.ts';
import { type Answer, createTeamClient } from '../teamClient.ts';
import { teamFile } from '../teamFiles.ts';
import type { TeamAccount, TeamLoops } from '../teamLoops.ts';

/** Each getter is asked at the moment of a request, and answers null while its service is absent. */
export interface TeamsHandlerDeps extends DaySources, TeamPlaces {
  getAuthManager(): TeamAccount | null;
  getSettingsManager(): { getSettings(): { timezone?: unknown } } | null;
  getTeamLoops(): Omit<TeamLoops, 'userId'> | null;
  restartTeamLoops(): void;
  secrets: StringEncryption;
  now(): number;
}

export type TeamDesk = ReturnType<typeof createTeamDesk>;

/** An id, a name or an address: the backend judges its value. */
export const text = z.coerce
  .string()
  .nullish()
  .catch('')
  .transform((given) => given ?? '');

/** What every team channel works with. */
export function createTeamDesk(deps: TeamsHandlerDeps) {
  const user = () => deps.getAuthManager()?.getCurrentUser();

  /** Empty where the signed-in account has none. */
  function storeFile(teamId?: string | null): string {
    const file = teamFile(deps.userDataDir, teamId);
    return isAnotherAccounts(file, user()?.id) ? '' : file;
  }

  /** A change takes effect now, and not a quarter of an hour later. */
  function kickLoops(): void {
    void deps.getTeamLoops()?.kickPusher();
    void deps.getTeamLoops()?.kickIngest();
  }

  return {
    ...deps,
    ...createKeyStores(deps.userDataDir, deps.secrets),
    user,
    storeFile,
    kickLoops,
    /** For one request: all its calls go out under the same person's session. */
    client: () => createTeamClient({ authManager: deps.getAuthManager(), userId: user()?.id, now: deps.now }),
    ownName: () => defaultDisplayName(user()),
    timezone: () => resolveTimezone(deps.getSettingsManager()?.getSettings()),

    async kicking<Reply extends Outcome>(change: Promise<Reply>): Promise<Reply> {
      const reply = await change;
      if (reply.success) kickLoops();
      return reply;
    },
  };
}

/** Of a call whose answer the page has no use for. */
export async function outcomeOf(call: Promise<Outcome>): Promise<Outcome> {
  const answer = await call;
  return answer.success ? { success: true } : answer;
}

/** Of a call whose answer's fields go on to the page. */
export async function fieldsOf<Data extends object>(call: Promise<Answer<Data>>): Promise<Outcome<Data>> {
  const answer = await call;
  return answer.success ? { ...answer.data, success: true } : answer;
}

/** Nothing is thrown to a page. */
export const replying = <Reply>(work: Promise<Reply>) => work.catch(failed);
