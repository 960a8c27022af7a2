import { askInParts } from './askInParts.ts';
import type { Call } from './channels.ts';
import type { DesktopApi } from './desktopApi.ts';
import { createFloodGuard } from './floodGuard.ts';
import {
  flatPushes,
  flatPushesWithRemover,
  flatRequests,
  namespacedPushes,
  namespacedRequests,
  pushesWithoutPayload,
} from './members.ts';

/** How a host carries the bridge's messages between a page and the background process. */
export interface BridgeTransport {
  readonly platform: DesktopApi['platform'];
  /** The configuration of the program that shows the page. */
  readonly pageValues?: DesktopApi['pageValues'];
  /** Rejects with the handler's message, or when nobody answers the channel. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): () => void;
}

type Listener = (payload?: unknown) => void;
type Member = (...args: never[]) => unknown;
type Namespaces = Record<string, Record<string, Member>>;

const SETTINGS_RELAY = 'wm-settings-changed';

/** Builds `desktopAPI` for one page load from the tables of its members. */
export function createDesktopApi(transport: BridgeTransport): DesktopApi {
  const { subscribe, removeAllListeners } = createSubscriptions(transport);
  const ask =
    (channel: string) =>
    (...args: unknown[]) =>
      transport.invoke(channel, ...args);
  const subscriber = (channel: string) => (listener: Listener) => subscribe(channel, listener);

  const namespaces: Namespaces = {};
  const addMembers = (namespace: string, members: Record<string, Member>) => {
    namespaces[namespace] = { ...namespaces[namespace], ...members };
  };
  for (const [namespace, names] of Object.entries(namespacedRequests)) {
    addMembers(namespace, Object.fromEntries(names.map((name) => [name, ask(`${namespace}:${name}`)])));
  }
  for (const [namespace, pushes] of Object.entries(namespacedPushes)) {
    addMembers(namespace, mapValues(pushes, subscriber));
  }
  addMembers('commandRouter', { dispatch: ask('command:dispatch') });
  addMembers('onboarding', {
    armDemo: ask('onboarding:demo:arm'),
    disarmDemo: ask('onboarding:demo:disarm'),
  });
  addMembers('extensions', {
    openInstall: (browser: string, installLink: string) =>
      transport.invoke('extensions:openInstall', { browser, installLink }),
  });
  addMembers('profile', {
    answer: (id: string, yes: boolean) => transport.invoke('profile:answer', { id, yes }),
    edit: (entryId: string, text: string) => transport.invoke('profile:edit', { entryId, text }),
    remove: (entryId: string) => transport.invoke('profile:remove', { entryId }),
  });
  addMembers('teams', { getTeamRange: askInParts(ask('teams:getTeamRange') as Call<'teams:getTeamRange'>) });
  addMembers('theme', {
    effectiveThemeChanged: (isDark: boolean) => transport.send('theme:effectiveChanged', Boolean(isDark)),
  });
  addMembers('diagnostics', {
    logError: createFloodGuard((line) => transport.send('diagnostics:logError', line)),
  });

  const api = {
    ...mapValues(flatRequests, ask),
    ...mapValues(flatPushes, (channel) => (listener: Listener) => void subscribe(channel, listener)),
    ...mapValues(flatPushesWithRemover, subscriber),
    ...namespaces,
    platform: transport.platform,
    pageValues: transport.pageValues,
    getAnalytics: (period = 'week') => transport.invoke('analytics:get', period),
    onSettingsChanged: (listener: Listener) => relaySettings(subscribe, listener),
    removeAllListeners,
    invoke: (channel: string, ...args: unknown[]) => transport.invoke(channel, ...args),
  };
  return api as unknown as DesktopApi;
}

function createSubscriptions(transport: BridgeTransport) {
  const removersByChannel = new Map<string, Set<() => void>>();

  const subscribe = (channel: string, listener: Listener): (() => void) => {
    const withoutPayload = channel in pushesWithoutPayload;
    const stop = transport.on(channel, (payload) => (withoutPayload ? listener() : listener(payload)));
    const removers = removersByChannel.get(channel) ?? new Set();
    removersByChannel.set(channel, removers);
    const remove = () => {
      if (removers.delete(remove)) stop();
    };
    removers.add(remove);
    return remove;
  };

  const removeAllListeners = (channel: string): void => {
    for (const remove of [...(removersByChannel.get(channel) ?? [])]) remove();
  };

  return { subscribe, removeAllListeners };
}

/** The background process tells one window about changed settings; that window's page tells the others. */
function relaySettings(
  subscribe: (channel: string, listener: Listener) => () => void,
  listener: Listener,
): () => void {
  const removePush = subscribe('settings-changed', (payload) => {
    listener(payload);
    const relay = new BroadcastChannel(SETTINGS_RELAY);
    relay.postMessage(payload);
    relay.close();
  });
  const incoming = new BroadcastChannel(SETTINGS_RELAY);
  incoming.onmessage = (message: MessageEvent) => listener(message.data);
  return () => {
    removePush();
    incoming.close();
  };
}

function mapValues<V, R>(table: Record<string, V>, map: (value: V) => R): Record<string, R> {
  return Object.fromEntries(Object.entries(table).map(([name, value]) => [name, map(value)]));
}
