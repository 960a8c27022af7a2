import { connect, type Socket } from 'node:net';
import type { Readable, Writable } from 'node:stream';
import { isRecord, parseJson } from '@workmosaic/shared';

const NOT_RUNNING = 'Workmosaic is not running. Open the Workmosaic app, then ask again.';
const NO_ANSWER = 'Workmosaic closed the connection without an answer. Ask again.';
const CONNECTION_CLOSED = -32000;
const HANDSHAKE_REPLAY_ID = 'workmosaic-mcp:replay';

interface PendingRequest {
  line: string;
  isRepeated: boolean;
}

function messageIn(line: string): Record<string, unknown> {
  const message = parseJson(line);
  return isRecord(message) ? message : {};
}

/** Hands over whole lines only: a connection that breaks in the middle of a message passes on no part of it. */
function readLines(stream: Readable, onLine: (line: string) => void): void {
  let rest = '';
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    const lines = chunk.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop() ?? '';
    for (const line of lines) onLine(line);
  });
}

/**
 * Relays an AI client's standard input and output to an endpoint of the running program. The client sees one session,
 * however often the connection closes in between: every new connection begins with a replay of the client's handshake.
 */
export function relayToEndpoint(path: string, input: Readable, output: Writable): void {
  const unanswered = new Map<unknown, PendingRequest>();
  let handshake: string[] = [];
  let socket: Socket | null = null;
  let hasInputEnded = false;

  const endIfDone = () => hasInputEnded && unanswered.size === 0 && socket?.destroy();

  function send(line: string): void {
    socket ??= open();
    socket.write(`${line}\n`);
  }

  function open(): Socket {
    let wasConnected = false;
    const opened = connect(path, () => {
      wasConnected = true;
    });
    opened.on('error', () => undefined).on('close', () => onClose(wasConnected));
    readLines(opened, passToClient);
    for (const line of handshake) opened.write(`${line}\n`);
    return opened;
  }

  function onClose(wasConnected: boolean): void {
    socket = null;
    for (const [id, request] of unanswered) {
      // The server may have closed the idle connection just then, or crashed over another client's request. Sending
      // the request again is safe, because every request only reads.
      if (wasConnected && !request.isRepeated) {
        request.isRepeated = true;
        send(request.line);
        continue;
      }
      unanswered.delete(id);
      const error = { code: CONNECTION_CLOSED, message: wasConnected ? NO_ANSWER : NOT_RUNNING };
      output.write(`${JSON.stringify({ jsonrpc: '2.0', id, error })}\n`);
    }
  }

  function passToClient(line: string): void {
    const { id, method, result } = messageIn(line);
    if (id === HANDSHAKE_REPLAY_ID) return;
    output.write(`${line}\n`);
    if (method !== undefined) return;
    const request = messageIn(unanswered.get(id)?.line ?? '');
    if (request.method === 'initialize' && result)
      handshake = [JSON.stringify({ ...request, id: HANDSHAKE_REPLAY_ID })];
    unanswered.delete(id);
    endIfDone();
  }

  readLines(input, (line) => {
    const { id, method, params } = messageIn(line);
    const isRequest = id !== undefined && method !== undefined;
    if (isRequest) unanswered.set(id, { line, isRepeated: false });
    // A notification alone opens no connection, and so doesn't start the server.
    if (isRequest || socket) send(line);
    if (method === 'notifications/initialized' && handshake.length === 1) handshake.push(line);
    if (method === 'notifications/cancelled' && isRecord(params)) unanswered.delete(params.requestId);
  });
  input.on('end', () => {
    hasInputEnded = true;
    endIfDone();
  });
  // Writing to the client fails once the client has ended.
  output.on('error', () => {
    unanswered.clear();
    socket?.destroy();
    input.destroy();
  });
}
