import { ONE_DAY_MS } from '@workmosaic/shared';
import { useCallback, useEffect, useState } from 'react';
import type {
  ConnectionRecord,
  SourceConnection,
  WorkItemsState,
  Workspace,
} from '../../bridge/channels/workItems.ts';
import { desktopApi } from '../desktopApi.ts';
import { onNewLook } from '../onNewLook.ts';
import { INTEGRATION_ERRORS } from '../settings/index.ts';
import { formatLastSeen } from '../time/index.ts';

/** Why a connection that is in order reads nothing. */
export function githubInstallNotice(connection: ConnectionRecord | undefined) {
  if (!connection?.access || connection.needs_reconnect) return undefined;
  const { access, workspace } = connection;
  if (access.installations === 0) {
    const owner = workspace?.name ? ` for @${workspace.name}` : '';
    return { text: `No GitHub organization has installed Workmosaic${owner} yet.`, offersInstall: true };
  }
  if (access.suspended !== access.installations) return undefined;
  return { text: 'Your organization has paused Workmosaic on GitHub.', offersInstall: false };
}

/** Since when a connection brings no news of its tickets; undefined while all is well. */
export function notUpdatedSince(connection: SourceConnection | undefined): string | undefined {
  const since = connection?.last_synced_at ?? connection?.connected_at;
  // A new connection has not synced yet, which is no trouble.
  if (!connection?.stale || since === undefined || Date.now() - since < ONE_DAY_MS) return undefined;
  return formatLastSeen(new Date(since).toISOString());
}

const errorText = (code = '') =>
  (Object.hasOwn(INTEGRATION_ERRORS, code) && INTEGRATION_ERRORS[code]) || 'Could not connect. Try again.';

/** The connections; a read that fails leaves those that were known. */
function useConnections() {
  const [state, setState] = useState<WorkItemsState | 'loading' | 'failed'>('loading');
  const refresh = useCallback(async () => {
    const answer = await desktopApi()
      ?.workItems.getState()
      .catch(() => undefined);
    setState((known) => (answer?.success ? answer : known === 'loading' ? 'failed' : known));
    return answer?.success ? answer.connections : [];
  }, []);

  useEffect(() => {
    // The person may come back from installing the app in their browser.
    const onReturn = async () => {
      const connections = await refresh();
      if (!connections.some((connection) => githubInstallNotice(connection)?.offersInstall)) return;
      await desktopApi()
        ?.workItems.sync()
        .catch(() => undefined);
      await refresh();
    };
    void refresh();
    return onNewLook(onReturn);
  }, [refresh]);

  return { state, refresh };
}

export function useTicketSources() {
  const { state, refresh } = useConnections();
  const [busySource, setBusySource] = useState<string>();
  const [error, setError] = useState<string>();
  const [siteChoice, setSiteChoice] = useState<{ source: string; sites: Workspace[] }>();
  const [tokenReplaced, setTokenReplaced] = useState(false);

  const work = async (source: string, change: () => Promise<void>) => {
    setBusySource(source);
    setError(undefined);
    setTokenReplaced(false);
    await change();
    await refresh();
    setBusySource((busy) => (busy === source ? undefined : busy));
  };

  const connect = (source: string, workspaceId?: string) =>
    work(source, async () => {
      const answer = await desktopApi()
        ?.workItems.connect({ source, ...(workspaceId && { workspaceId }) })
        .catch(() => undefined);
      if (answer?.success) {
        setSiteChoice(undefined);
        setTokenReplaced(answer.notice === 'token_replaced');
      } else if (answer?.error === 'choose_workspace')
        setSiteChoice({ source, sites: answer.workspaces ?? [] });
      else setError(errorText(answer?.error));
    });

  const disconnect = (source: string) =>
    work(source, async () => {
      const answer = await desktopApi()
        ?.workItems.disconnect({ source })
        .catch(() => undefined);
      setSiteChoice(undefined);
      if (!answer?.success) setError('Could not disconnect. Try again.');
    });

  return { state, refresh, busySource, error, siteChoice, tokenReplaced, connect, disconnect };
}

export type TicketSources = ReturnType<typeof useTicketSources>;
