import { setImmediate as nextTurn } from 'node:timers/promises';
import { dayKeyInZone, shiftDateKey } from '@workmosaic/shared';
import type { LoopLog } from '../loopLog.ts';
import { type MyTeams, readersOf } from '../myTeams.ts';
import {
  createTeamFiles,
  hasStaleManagedCopies,
  type TeamPlaces,
  wipeManagedCopies,
} from '../store/localWipe.ts';
import { TeamStore } from '../store/teamStore.ts';
import { TEAM_ID_RE, teamDbName } from '../teamFiles.ts';

/** So many days back an earlier version of the program finds all that it shows, if the person goes back to it. */
const LOOSE_DAYS = 14;
/** At this pace, a year of fifty members' days is packed after the program has run for some thirty hours. */
const PACKED_IN_A_PASS = 100;

export type TeamStores = ReturnType<typeof createTeamStores>;

/** The stores that a reader holds open, and the removal of what no team needs any more. */
export function createTeamStores(places: TeamPlaces, log: LoopLog) {
  const { userDataDir } = places;
  const files = createTeamFiles(places);
  const open = new Map<string, TeamStore>();
  let legacy: 'untried' | 'survived' | 'gone' = 'untried';

  function close(teamId: string): void {
    open.get(teamId)?.close();
    open.delete(teamId);
  }

  /** Removes a manager's leftover keys, but not for an owner, whose computer a manager may use too. */
  function reconcileManagedCopies({ owned, managed, knowsManagers }: MyTeams): void {
    const keep = {
      keepTeamIds: managed.map(({ team_id }) => team_id),
      keepManagerIds: managed.map(({ manager_id }) => manager_id),
    };
    if (owned.length > 0 || !knowsManagers || !hasStaleManagedCopies(userDataDir, keep)) return;
    log(wipeManagedCopies(places, keep).length > 0 ? 'managed_wipe_incomplete' : 'managed_copy_wiped');
  }

  /** Removes the stores of teams that the account doesn't read and that have no key on this computer. */
  function applyFileRule(teams: MyTeams): void {
    const keep = [...readersOf(teams).map(({ team }) => team.team_id), ...files.keyIds()];
    for (const teamId of files.teamIds().filter((id) => !keep.includes(id))) {
      close(teamId);
      log(files.wipeTeam(teamId).length > 0 ? 'team_file_wipe_incomplete' : 'team_file_wiped');
    }
  }

  return {
    /** Opens a team's store, and creates its file at first use: an account without teams never gets one. */
    storeFor(teamId: string): TeamStore {
      const fileName = TEAM_ID_RE.test(teamId) ? teamDbName(teamId) : null;
      const store = open.get(teamId) ?? new TeamStore({ userDataDir, fileName });
      open.set(teamId, store);
      return store;
    },

    wipeLegacy(): void {
      if (legacy === 'gone') return;
      const hasSurvived = files.wipeLegacy().length > 0;
      if (hasSurvived && legacy === 'untried') log('legacy_wipe_incomplete');
      legacy = hasSurvived ? 'survived' : 'gone';
    },

    removeUnusedFiles(teams: MyTeams): void {
      try {
        reconcileManagedCopies(teams);
        applyFileRule(teams);
      } catch {
        // The folder of keys can't be read now: a team whose key lies there would seem to have none.
        log('team_files_unreadable');
      }
    },

    /** Moves the stores' write-ahead logs into their files, which else might wait until the program ends. */
    checkpoint(): void {
      for (const store of open.values()) store.checkpoint();
    },

    /**
     * Packs some of the days that are old enough: after an update from a version that packed none there are thousands,
     * and all else waits while one is written.
     */
    async packLooseDays(nowMs: number, isOver: () => boolean): Promise<void> {
      const date = shiftDateKey(dayKeyInZone(nowMs, 'UTC'), -LOOSE_DAYS);
      for (const store of [...open.values()]) {
        for (let days = 0; days < PACKED_IN_A_PASS && !isOver() && store.packLooseDay(date); days++)
          await nextTurn();
      }
    },

    closeAll(): void {
      for (const teamId of [...open.keys()]) close(teamId);
    },
  };
}
