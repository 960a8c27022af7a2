import { EventEmitter } from 'node:events';
import type { NotificationConstructorOptions } from 'electron';
import { needsReady, refuseUndefined } from './life.ts';

/**
 * The system refuses a program's first notices: a Mac while it asks the person, Windows until it has found the program in
 * its Start menu.
 */
export const noticeCenter = { takesNotices: false };

export class Notification extends EventEmitter {
  static isSupported = () => true;
  constructor(options: NotificationConstructorOptions) {
    super();
    needsReady('Notification');
    refuseUndefined(options);
  }
  show(): void {
    const { takesNotices } = noticeCenter;
    queueMicrotask(() => (takesNotices ? this.emit('show', {}) : this.emit('failed', {}, 'Not allowed')));
  }
  close = () => void this.emit('close', {});
}
