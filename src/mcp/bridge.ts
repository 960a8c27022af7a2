import { connect, type Socket } from 'node:net';
import type { Readable, Writable } from 'node:stream';
import { isRecord } from '@workmosaic/shared';
import { parseJson } from '../storage/index.ts';

const NOT_RUNNING = 'Workmosaic is not running. Open the Workmosaic app, then ask again.';
const NO_ANSWER = 'Workmosaic closed the connection without an answer. Ask again.';
const CONNECTION_CLOSED = -32000;
const REPLAY_ID = 'workmosaic-mcp:replay';

interface Request {
  line: string;
  isRepeated: boolean;
}

function messageIn(line: string): Record<string, unknown> {
  const message = parseJson(line);
  return isRecord(message) ? message : {};
}

/** Whole lines only, so that a connection which breaks leaves no half message behind. */
function readLines(stream: Readable, take: (line: string) => void): void {
  let rest = '';
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    const lines = chunk.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop() ?? '';
    for (const line of lines) take(line);
  });
}

/**
 * Relays an AI client's standard input and output to an endpoint of the running program. The client sees one session,
 * however often the connection closes in between: each new one is introduced with the client's own first words.
 */
export function relayToEndpoint(path: string, input: Readable, output: Writable): void {
  const unanswered = new Map<unknown, Request>();
  let introduction: string[] = [];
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
    readLines(opened, fromServer);
    for (const line of introduction) opened.write(`${line}\n`);
    return opened;
  }

  function onClose(wasConnected: boolean): void {
    socket = null;
    for (const [id, request] of unanswered) {
      // It may have crossed an idle close, or met a crash of somebody else's making. Every request only reads.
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

  function fromServer(line: string): void {
    const { id, method, result } = messageIn(line);
    if (id === REPLAY_ID) return;
    output.write(`${line}\n`);
    if (method !== undefined) return;
    const asked = messageIn(unanswered.get(id)?.line ?? '');
    if (asked.method === 'initialize' && result) introduction = [JSON.stringify({ ...asked, id: REPLAY_ID })];
    unanswered.delete(id);
    endIfDone();
  }

  readLines(input, (line) => {
    const { id, method, params } = messageIn(line);
    const isRequest = id !== undefined && method !== undefined;
    if (isRequest) unanswered.set(id, { line, isRepeated: false });
    // Only a request is worth starting the server for.
    if (isRequest || socket) send(line);
    if (method === 'notifications/initialized' && introduction.length === 1) introduction.push(line);
    if (method === 'notifications/cancelled' && isRecord(params)) unanswered.delete(params.requestId);
  });
  input.on('end', () => {
    hasInputEnded = true;
    endIfDone();
  });
  // The client is gone.
  output.on('error', () => {
    unanswered.clear();
    socket?.destroy();
    input.destroy();
  });
}
