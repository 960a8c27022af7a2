import { Socket } from 'node:net';
import type { Stop } from '../platform.ts';

type Connect = (this: Socket, ...args: unknown[]) => Socket;

/**
 * This process's way out to the network, which can be cut like a cable: open connections end, new ones find no
 * network. What others opened to this process, and local sockets and pipes, go on.
 */
export class NetworkCable {
  readonly #open = new Set<Socket>();
  /** Leaves the process as it was found. */
  readonly remove: Stop;
  #plugged = true;

  constructor() {
    const sockets = Socket.prototype as unknown as { connect: Connect };
    const original = sockets.connect;
    const cable = this;
    sockets.connect = function (...args) {
      if (isLocal(args)) return original.apply(this, args);
      if (cable.#plugged) {
        cable.#open.add(this);
        this.once('close', () => cable.#open.delete(this));
        return original.apply(this, args);
      }
      process.nextTick(() => this.destroy(unreachable()));
      return this;
    };
    this.remove = () => {
      sockets.connect = original;
    };
  }

  plug(on: boolean): void {
    this.#plugged = on;
    if (!on) for (const socket of this.#open) socket.destroy(unreachable());
  }
}

/** A path instead of a port; Node passes its own calls' arguments as one list. */
function isLocal([first]: unknown[]): boolean {
  const target = Array.isArray(first) ? first[0] : first;
  if (typeof target === 'string') return Number.isNaN(Number(target));
  return typeof target === 'object' && target !== null && Boolean((target as { path?: string }).path);
}

function unreachable(): Error {
  return Object.assign(new Error('connect ENETUNREACH'), { code: 'ENETUNREACH', syscall: 'connect' });
}
