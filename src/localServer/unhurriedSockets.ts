import { type ServerOptions, WebSocketServer } from 'ws';

/**
 * Hands on one message in a turn of the event loop: an extension that was offline sends thousands at once, and
 * everything else would have to wait for all of them.
 */
export class UnhurriedSockets extends WebSocketServer {
  constructor(options: ServerOptions) {
    super({ ...options, allowSynchronousEvents: false });
  }
}
