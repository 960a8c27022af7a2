import type { McpTarget } from '../../bridge/channels/mcp.ts';
import type { ParentPort } from '../../platform/platform.ts';
import { setLogFolder } from '../../utils/logToFile.ts';
import {
  type FromServer,
  QUERIES_ARGUMENT,
  type QueryRequest,
  SETTINGS_ARGUMENT,
  type ToServer,
  USER_DATA_ARGUMENT,
} from '../messages.ts';
import { createTools, type ToolSet } from '../tools/createTools.ts';
import type { Tool, ToolReply } from '../tools/toolReply.ts';
import { callTool, openSession } from './session.ts';
import { watchStatements } from './statementWatch.ts';

type ToolsFor = (mode: McpTarget) => ToolSet;

/**
 * The main function of the MCP host's utility processes: the server process, or with `QUERIES_ARGUMENT` a process that
 * only runs statements.
 */
export function serveBundle(port: ParentPort, argv: readonly string[]): void {
  const argumentAfter = (name: string) => (argv.includes(name) ? argv[argv.indexOf(name) + 1] : undefined);
  const userDataDir = argumentAfter(USER_DATA_ARGUMENT);
  if (!userDataDir) throw new Error(`${USER_DATA_ARGUMENT} is missing`);
  setLogFolder(userDataDir);
  const toolsFor: ToolsFor = (mode) =>
    createTools({
      userDataDir,
      settingsFile: argumentAfter(SETTINGS_ARGUMENT),
      mode: mode === 'team' ? mode : null,
    });
  (argv.includes(QUERIES_ARGUMENT) ? serveQueries : serveSessions)(port, toolsFor);
}

function serveQueries(port: ParentPort, toolsFor: ToolsFor): void {
  let tools: ToolSet | undefined;
  const watch = watchStatements();
  port.on('message', async ({ data }) => {
    const { mode, args, timeLimitMs } = data as QueryRequest;
    tools ??= toolsFor(mode);
    watch.begin(timeLimitMs);
    const reply = await callTool(tools.query, args);
    watch.end();
    port.postMessage(reply);
  });
}

function serveSessions(port: ParentPort, toolsFor: ToolsFor): void {
  const post = (message: FromServer) => port.postMessage(message);
  const receivers = new Map<number, (message: ToServer) => void>();

  function open(connection: number, mode: McpTarget): void {
    const { close: closeTools, ...tools } = toolsFor(mode);
    let takeReply: (reply: ToolReply) => void = () => {};
    let lastQuery: Promise<unknown> = Promise.resolve();
    // The host has the statement run in a process of its own, where an endless one doesn't hold up other calls.
    const query: Tool = (args = {}) => {
      const ask = () =>
        new Promise<ToolReply>((resolve) => {
          takeReply = resolve;
          post({ connection, kind: 'query', args });
        });
      const reply = lastQuery.then(ask);
      lastQuery = reply;
      return reply;
    };
    const session = openSession(mode, { ...tools, query }, (text) =>
      post({ connection, kind: 'text', text }),
    );

    function close(): void {
      receivers.delete(connection);
      session.close();
      closeTools();
    }

    receivers.set(connection, (message) => {
      try {
        if (message.kind === 'bytes') session.receive(message.bytes);
        else if (message.kind === 'queryReply') takeReply(message.reply);
        else close();
      } catch {
        close();
        post({ connection, kind: 'close' });
      }
    });
  }

  port.on('message', ({ data }) => {
    const message = data as ToServer;
    if (message.kind === 'open') open(message.connection, message.mode);
    else receivers.get(message.connection)?.(message);
  });
}
