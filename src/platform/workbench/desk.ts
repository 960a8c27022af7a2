import { Emitter } from '../emitter.ts';
import type { DialogHost, MenuItem, NoticeHost, NoticeOptions, TrayHost } from '../platform.ts';

interface ShownNotice {
  id: number;
  title: string;
  body: string;
  atMs: number;
  open: boolean;
  options: NoticeOptions;
}

interface Question {
  id: number;
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  /** A path to be typed, for questions about a file. */
  path?: string;
  answer(button: number, path?: string): void;
}

const KEPT_NOTICES = 20;
const KEPT_OUTSIDE = 10;

/**
 * What the program shows outside its windows: its tray menu, notices, questions, and what it handed to other
 * programs. On a desktop the system shows these; here they wait for the control page, or for a test.
 */
export class Desk {
  readonly notices: ShownNotice[] = [];
  readonly questions: Question[] = [];
  /** Addresses, files and texts handed to the rest of the computer, newest first. */
  readonly outside: { kind: 'address' | 'file' | 'folder' | 'copied'; text: string; atMs: number }[] = [];
  trayMenu: MenuItem[] = [];
  trayToolTip = '';
  readonly #events = new Emitter<{ changed: undefined }>();
  #lastId = 0;

  onChange(listener: () => void) {
    return this.#events.on('changed', listener);
  }

  handOut(kind: (typeof this.outside)[number]['kind'], text: string): void {
    this.outside.unshift({ kind, text, atMs: Date.now() });
    this.outside.length = Math.min(this.outside.length, KEPT_OUTSIDE);
    this.#changed();
  }

  clickNotice(id: number): void {
    const notice = this.notices.find((shown) => shown.id === id && shown.open);
    if (!notice) return;
    notice.open = false;
    this.#changed();
    notice.options.onClick?.();
  }

  /** Clicks the entry that `path` leads to: one position for each level of the menu. */
  clickTray(path: number[]): void {
    let items = this.trayMenu;
    for (const [depth, at] of path.entries()) {
      const item = items[at];
      if (item?.type === 'submenu') items = item.items;
      else if (depth === path.length - 1 && item && item.type !== 'separator' && item.enabled !== false) {
        item.click?.();
      }
    }
  }

  readonly tray: TrayHost = {
    create: ({ toolTip }) => {
      this.trayToolTip = toolTip;
      return {
        setMenu: (items) => {
          this.trayMenu = items;
          this.#changed();
        },
        setToolTip: (text) => {
          this.trayToolTip = text;
          this.#changed();
        },
        destroy: () => {
          this.trayMenu = [];
          this.trayToolTip = '';
          this.#changed();
        },
      };
    },
  };

  readonly noticeHost: NoticeHost = {
    isSupported: () => true,
    show: (options) => {
      const notice = {
        id: ++this.#lastId,
        title: options.title,
        body: options.body,
        atMs: Date.now(),
        open: true,
        options,
      };
      this.notices.unshift(notice);
      this.notices.length = Math.min(this.notices.length, KEPT_NOTICES);
      this.#changed();
      queueMicrotask(() => options.onShow?.());
      return {
        close: () => {
          notice.open = false;
          this.#changed();
        },
      };
    },
  };

  readonly dialogs: DialogHost = {
    ask: ({ title = '', message, detail = '', buttons }) =>
      this.#put({ title, message, detail, buttons }, (button) => button),
    showError: (title, message) => {
      console.error(`${title}: ${message}`);
      void this.#put({ title, message, detail: '', buttons: ['OK'] }, () => undefined);
    },
    chooseSavePath: ({ title = 'Save as', defaultPath = '' }) =>
      this.#put(
        {
          title,
          message: 'Where should the file go?',
          detail: '',
          buttons: ['Save', 'Cancel'],
          path: defaultPath,
        },
        (button, path) => (button === 0 && path ? path : null),
      ),
  };

  #put<T>(
    question: Omit<Question, 'id' | 'answer'>,
    toAnswer: (button: number, path?: string) => T,
  ): Promise<T> {
    return new Promise((resolve) => {
      const put: Question = {
        ...question,
        id: ++this.#lastId,
        answer: (button, path) => {
          this.questions.splice(this.questions.indexOf(put), 1);
          this.#changed();
          resolve(toAnswer(button, path));
        },
      };
      this.questions.push(put);
      this.#changed();
    });
  }

  #changed(): void {
    this.#events.emit('changed', undefined);
  }
}
