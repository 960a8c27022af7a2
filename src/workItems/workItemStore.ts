import { mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord, orElse, parseJson } from '@workmosaic/shared';
import type { ConnectionRecord } from '../bridge/channels/workItems.ts';
import { type ReplaceOptions, replaceFileSync } from '../utils/atomicFile.ts';
import { readStoredFileSync } from '../utils/storedFile.ts';
import type { ListedTicket, Ticket } from './ticket.ts';

const SCHEMA = 1;
const CONNECTIONS = 'connections';
const SOURCE_NAME = /^[a-z][a-z0-9_-]{0,31}$/;

/** A source's items at its last good sync, finished ones included. */
export interface Snapshot {
  schema: typeof SCHEMA;
  source: string;
  workspace: string | null;
  synced_at: number;
  items: Ticket[];
}

export type WorkItemStore = ReturnType<typeof createWorkItemStore>;

/** A source's name becomes a file's name, beside the file of the connections. */
function isSourceName(name: unknown): boolean {
  return typeof name === 'string' && SOURCE_NAME.test(name) && name !== CONNECTIONS;
}

export function checkSourceName(source: string): void {
  if (!isSourceName(source)) throw new Error(`bad source: ${source}`);
}

export function writePrivateFile(path: string, content: string | Uint8Array, options?: ReplaceOptions): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  replaceFileSync(path, content, options);
}

/**
 * Each person's synced items and connections, as small JSON files. Every call reads or writes at once and replaces
 * a file whole, so a check and the write after it can't be parted, and another process may read at any time.
 */
export function createWorkItemStore(userDataDir: string, now: () => number = Date.now) {
  function dirFor(userId: string): string {
    const name = userId.replace(/[^A-Za-z0-9._-]/g, '_');
    if (/^\.*$/.test(name)) throw new Error('no_user_id');
    return join(userDataDir, 'work-items', name);
  }

  function snapshotPath(userId: string, source: string): string {
    checkSourceName(source);
    return join(dirFor(userId), `${source}.json`);
  }

  const connectionsPath = (userId: string) => join(dirFor(userId), `${CONNECTIONS}.json`);

  /** Fails while it is there and can't be read. */
  function loadSnapshot(userId: string, source: string): Snapshot | null {
    const stored = loadStored(snapshotPath(userId, source));
    if (!Array.isArray(stored?.items)) return null;
    return { ...stored, items: stored.items.filter(isRecord) } as unknown as Snapshot;
  }

  const readSnapshot = (userId: string, source: string) => orElse(() => loadSnapshot(userId, source), null);

  /** Fails while they are there and can't be read: a change would be written over all the others. */
  function loadConnections(userId: string): ConnectionRecord[] {
    const list = loadStored(connectionsPath(userId))?.connections;
    return Array.isArray(list) ? list.filter((record) => isSourceName(record?.source)) : [];
  }

  const readConnections = (userId: string) => orElse(() => loadConnections(userId), []);

  function writeConnections(userId: string, connections: readonly ConnectionRecord[]): boolean {
    return writeStored(connectionsPath(userId), { connections }, { flush: true });
  }

  return {
    dirFor,
    readSnapshot,
    readConnections,
    writeConnections,

    writeSnapshot(
      userId: string,
      source: string,
      { workspace, items }: Pick<Snapshot, 'workspace' | 'items'>,
    ): boolean {
      // The write doesn't wait for the disk: a snapshot lost in a power failure is fetched again at the next start.
      return writeStored(
        snapshotPath(userId, source),
        { source, workspace, synced_at: now(), items },
        { flush: false },
      );
    },

    removeSnapshot(userId: string, source: string): void {
      rmSync(snapshotPath(userId, source), { force: true });
    },

    /** Returns the merged record, or null when it could not be written. */
    updateConnection(
      userId: string,
      source: string,
      patch: Partial<ConnectionRecord>,
    ): ConnectionRecord | null {
      const list = orElse(() => loadConnections(userId), null);
      if (!list) return null;
      const index = list.findIndex((record) => record.source === source);
      const merged = { source, ...(index >= 0 && list[index]), ...patch };
      list[index >= 0 ? index : list.length] = merged;
      return writeConnections(userId, list) ? merged : null;
    },

    removeConnection(userId: string, source: string): boolean {
      const list = orElse(() => loadConnections(userId), null);
      return (
        list !== null &&
        writeConnections(
          userId,
          list.filter((record) => record.source !== source),
        )
      );
    },

    /**
     * Every item of every connection, even of those that need a reconnect. Fails while some can't be read: a shorter
     * list would take the others from a team's readers.
     */
    listItems(userId: string): ListedTicket[] {
      return loadConnections(userId).flatMap(({ source }) =>
        (loadSnapshot(userId, source)?.items ?? [])
          .filter(({ ref }) => ref)
          .map((item) => ({ ...item, source })),
      );
    },
  };
}

/** Null where there is none, or a damaged one. Fails with `UnreadableFile`. */
function loadStored(path: string): Record<string, unknown> | null {
  const stored = parseJson(readStoredFileSync(path)?.toString());
  return isRecord(stored) && stored.schema === SCHEMA ? stored : null;
}

function writeStored(path: string, fields: object, options: { flush: boolean }): boolean {
  try {
    writePrivateFile(path, JSON.stringify({ schema: SCHEMA, ...fields }), options);
    return true;
  } catch {
    return false;
  }
}
