import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { TeamKeyHealth, TeamsState } from '../../bridge/channels/teams.ts';
import { desktopApi } from '../desktopApi.ts';

type TeamRole = 'owner' | 'manager' | 'member';

export interface TeamEntry {
  team_id: string;
  name: string;
  logo_url: string | null;
  /** In the order in which they were found. */
  roles: TeamRole[];
  /** The account reads this team's timelines: as its owner, or as a confirmed manager. */
  reader: boolean;
  keyHealth: TeamKeyHealth | null;
  owned: TeamsState['owned'][number] | null;
  managed: TeamsState['managed'][number] | null;
  membership: TeamsState['memberships'][number] | null;
}

/** One entry for each team, whatever number of roles the account has in it. */
export function mergeTeamRoles(state: Partial<TeamsState>): TeamEntry[] {
  const entries = new Map<string, TeamEntry>();
  const entryOf = (row: { team_id: string; name: string; logo_url?: string | null }, role: TeamRole) => {
    const entry = entries.get(row.team_id) ?? {
      team_id: row.team_id,
      name: row.name,
      logo_url: row.logo_url ?? null,
      roles: [],
      reader: false,
      keyHealth: null,
      owned: null,
      managed: null,
      membership: null,
    };
    entries.set(row.team_id, entry);
    entry.roles.push(role);
    return entry;
  };

  for (const row of state.owned ?? []) {
    if (!row.team_id) continue;
    const entry = entryOf(row, 'owner');
    entry.reader = true;
    entry.keyHealth = row.keyHealth ?? null;
    entry.owned = row;
  }
  for (const row of state.managed ?? []) {
    if (!row.team_id) continue;
    const entry = entryOf(row, 'manager');
    if (row.status === 'active') entry.reader = true;
    if (!entry.owned) entry.keyHealth = row.keyHealth ?? null;
    entry.managed = row;
  }
  for (const row of state.memberships ?? []) {
    if (row.team_id) entryOf(row, 'member').membership = row;
  }
  return [...entries.values()];
}

export function readerTeams(entries: TeamEntry[]): TeamEntry[] {
  return entries.filter((entry) => entry.reader);
}

const FOCUS_REFRESH_MS = 60_000;

/** Whether this account reads a team, which one comes first, and how its key fares. */
export function useTeamOwner() {
  const [local, setLocal] = useState({ localOwner: false, probed: false });
  const [server, setServer] = useState<{ teams: TeamEntry[]; managesAny: boolean } | null>(null);

  const refresh = useCallback(async () => {
    const api = desktopApi();
    if (!api) return;
    const probe = api.teams
      .isLocalOwner()
      .then(({ isOwner }) => setLocal({ localOwner: Boolean(isOwner), probed: true }))
      .catch(() => setLocal((current) => ({ ...current, probed: true })));
    const state = api.teams
      .getState()
      .then((answer) => {
        if (!answer?.success) return;
        setServer({
          teams: readerTeams(mergeTeamRoles(answer)),
          managesAny: (answer.managed ?? []).length > 0,
        });
      })
      .catch((error) => console.error('[useTeamOwner] Failed to read the teams:', error));
    await Promise.all([probe, state]);
  }, []);

  const lastRefreshMs = useRef(0);
  useEffect(() => {
    lastRefreshMs.current = Date.now();
    void refresh();
    const onFocus = () => {
      if (Date.now() - lastRefreshMs.current < FOCUS_REFRESH_MS) return;
      lastRefreshMs.current = Date.now();
      void refresh();
    };
    window.addEventListener('focus', onFocus);
    return () => window.removeEventListener('focus', onFocus);
  }, [refresh]);

  return useMemo(() => {
    const first = server?.teams[0];
    const serverOwner = server ? server.teams.length > 0 : null;
    return {
      ...local,
      serverOwner,
      keyHealth: first?.keyHealth ?? null,
      teamName: first?.name ?? null,
      role: first ? (first.roles.includes('owner') ? ('owner' as const) : ('manager' as const)) : null,
      teams: server?.teams ?? [],
      showNav: serverOwner ?? local.localOwner,
      /** A key is left on this device for a team that the account no longer reads. */
      teamGone: local.localOwner && serverOwner === false && !server?.managesAny,
      refresh,
    };
  }, [local, server, refresh]);
}
