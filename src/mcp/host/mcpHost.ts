import { chmodSync, mkdirSync, rmSync } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { messageOf, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { McpTarget } from '../../bridge/channels/mcp.ts';
import type { Stop, UtilityHost, UtilityProcess } from '../../platform/platform.ts';
import type { Timers } from '../../utils/timers.ts';
import { listenPath, mcpEndpoint } from '../endpoint.ts';
import {
  type FromServer,
  QUERIES_ARGUMENT,
  SETTINGS_ARGUMENT,
  type ToServer,
  USER_DATA_ARGUMENT,
} from '../messages.ts';
import { QueryProcess } from './queryProcess.ts';

/** An idle connection is closed after this time. The client loses nothing: its next request connects again. */
export const IDLE_MS = 10 * ONE_MINUTE_MS;

/** The system would cut a longer path short, and listen somewhere else. */
const maxSocketPathBytes = (os: string) => (os === 'linux' ? 107 : 103);

export interface McpHostNeeds {
  userDataDir: string;
  /** Asked whenever a server process starts; null while the settings file lies in the user-data folder. */
  movedSettingsFile?: () => string | null;
  serverBundle: string;
  utility: UtilityHost;
  timers: Timers;
}

interface Connection {
  mode: McpTarget;
  socket: Socket;
  queries: QueryProcess;
  stopIdleTimer?: Stop;
}

/**
 * Listens for AI clients and moves their bytes to one server process, which runs only while somebody is connected.
 * It parses no MCP and opens no store, so it answers even when the program's services failed to start.
 */
export class McpHost {
  readonly #needs: McpHostNeeds;
  readonly #listeners: Server[] = [];
  readonly #connections = new Map<number, Connection>();
  #child: UtilityProcess | null = null;
  #lastNumber = 0;

  constructor(needs: McpHostNeeds) {
    this.#needs = needs;
  }

  /** Opens both endpoints. One that can't listen stays closed, and the other one opens all the same. */
  start(): void {
    for (const mode of ['personal', 'team'] as const) {
      const report = (error: unknown) =>
        console.error('[MCP-HOST]', mode, 'endpoint failed:', messageOf(error));
      const listener = createServer((socket) => this.#onConnection(mode, socket))
        .on('error', report)
        .unref();
      this.#listeners.push(listener);
      try {
        this.#listen(listener, mode);
      } catch (error) {
        listener.close();
        report(error);
      }
    }
  }

  stop(): void {
    for (const listener of this.#listeners.splice(0)) listener.close();
    for (const connection of this.#connections.keys()) this.#close(connection);
  }

  #listen(listener: Server, mode: McpTarget): void {
    const { os } = this.#needs.utility;
    const path = listenPath(mcpEndpoint(this.#needs.userDataDir, mode, os), os);
    if (os === 'win32') return void listener.listen(path);
    if (Buffer.byteLength(path) > maxSocketPathBytes(os))
      throw new Error('the path is too long for a socket');
    // The host starts before every store, and at the first start there is no folder yet.
    mkdirSync(this.#needs.userDataDir, { recursive: true });
    rmSync(path, { force: true });
    // `listen` makes the socket's file at once, but accepts the first client only after the file has become private.
    if (listener.listen({ path, exclusive: true }).listening) chmodSync(path, 0o600);
  }

  #onConnection(mode: McpTarget, socket: Socket): void {
    socket.on('error', () => undefined);
    try {
      this.#child ??= this.#startServer();
    } catch (error) {
      console.error('[MCP-HOST] the server did not start:', messageOf(error));
      socket.destroy();
      return;
    }
    const connection = ++this.#lastNumber;
    const queries = new QueryProcess(
      () => this.#fork(QUERIES_ARGUMENT),
      this.#needs.timers,
      (reply) => this.#post({ connection, kind: 'queryReply', reply }),
    );
    this.#connections.set(connection, { mode, socket, queries });
    this.#post({ connection, kind: 'open', mode });
    socket.on('data', (bytes: Buffer) => this.#post({ connection, kind: 'bytes', bytes }));
    socket.on('close', () => this.#close(connection));
  }

  #fork(...role: string[]): UtilityProcess {
    const { utility, serverBundle, userDataDir, movedSettingsFile } = this.#needs;
    const settingsFile = movedSettingsFile?.();
    const args = [
      USER_DATA_ARGUMENT,
      userDataDir,
      ...(settingsFile ? [SETTINGS_ARGUMENT, settingsFile] : []),
      ...role,
    ];
    return utility.fork(serverBundle, { args, serviceName: 'Workmosaic MCP' });
  }

  #startServer(): UtilityProcess {
    const child = this.#fork();
    child.onMessage((message) => this.#receive(message as FromServer));
    child.onExit(() => {
      if (this.#child !== child) return;
      this.#child = null;
      for (const connection of this.#connections.keys()) this.#close(connection);
    });
    return child;
  }

  #post(message: ToServer): void {
    if (this.#noteTraffic(message.connection)) this.#child?.post(message);
  }

  #receive(message: FromServer): void {
    const open = this.#noteTraffic(message.connection);
    if (message.kind === 'text') open?.socket.write(message.text);
    else if (message.kind === 'query') open?.queries.run({ mode: open.mode, args: message.args });
    else this.#close(message.connection);
  }

  /** Restarts the connection's idle timer, and returns the connection if it is still open. */
  #noteTraffic(connection: number): Connection | undefined {
    const open = this.#connections.get(connection);
    open?.stopIdleTimer?.();
    if (open) open.stopIdleTimer = this.#needs.timers.after(IDLE_MS, () => this.#close(connection));
    return open;
  }

  #close(connection: number): void {
    const open = this.#connections.get(connection);
    if (!open) return;
    this.#connections.delete(connection);
    open.stopIdleTimer?.();
    open.queries.end();
    open.socket.destroy();
    const child = this.#child;
    if (this.#connections.size > 0) return void child?.post({ connection, kind: 'close' } satisfies ToServer);
    // Forgotten before it has ended, so that a client which connects meanwhile gets a new process.
    this.#child = null;
    child?.kill();
  }
}
