import {
  BrowserWindow,
  dialog,
  Menu,
  type MenuItemConstructorOptions,
  type MessageBoxOptions,
  Notification,
  nativeImage,
  Tray,
} from 'electron';
import type { DialogHost, MenuItem, NoticeHost, TrayHost } from '../platform.ts';
import { onlySet } from './onlySet.ts';

export const tray: TrayHost = {
  create({ icon, template, toolTip }) {
    const image = nativeImage.createFromPath(icon);
    image.setTemplateImage(template);
    const shown = new Tray(image);
    shown.setToolTip(toolTip);
    // Only macOS opens the menu on an ordinary click by itself.
    if (process.platform !== 'darwin') shown.on('click', () => shown.popUpContextMenu());
    return {
      setMenu: (items) => shown.setContextMenu(Menu.buildFromTemplate(items.map(toShellItem))),
      setToolTip: (text) => shown.setToolTip(text),
      destroy: () => shown.destroy(),
    };
  },
};

function toShellItem(item: MenuItem): MenuItemConstructorOptions {
  if (item.type === 'separator') return { type: 'separator' };
  if (item.type === 'submenu') return { label: item.label, submenu: item.items.map(toShellItem) };
  return onlySet({ label: item.label, enabled: item.enabled, click: () => item.click?.() });
}

/** A notice that nothing refers to is collected, and its click with it. */
const openNotices = new Set<Notification>();

/**
 * The first notices fail: on a Mac until the person has allowed them, on Windows until the program is in the Start menu.
 * They are tried again for a while, unless their sender has another way to tell.
 */
const TRY_AGAIN_MS = 10_000;
const MOST_TRIES = 12;

export const notices: NoticeHost = {
  isSupported: () => Notification.isSupported(),
  show({ onClick, onShow, onFailed, ...options }) {
    const notice = new Notification(onlySet(options));
    const forget = () => openNotices.delete(notice);
    let tries = 0;
    const show = () => {
      tries++;
      openNotices.add(notice);
      notice.show();
    };
    notice.on('click', () => onClick?.());
    notice.on('show', () => onShow?.());
    notice.on('failed', (_event, error) => {
      if (!onFailed && tries < MOST_TRIES) return void setTimeout(show, TRY_AGAIN_MS);
      forget();
      onFailed?.(error);
    });
    // One that nobody answered in time waits in Windows' action center, where it can still be clicked.
    notice.on('close', ({ reason }) => reason !== 'timedOut' && forget());
    show();
    return { close: () => notice.close() };
  },
};

/** On macOS a box that belongs to no window stops the process until it is closed, so it takes one that is seen. */
function showBox(wanted: MessageBoxOptions) {
  const options = onlySet(wanted);
  const above = BrowserWindow.getAllWindows().find((window) => window.isVisible());
  return above ? dialog.showMessageBox(above, options) : dialog.showMessageBox(options);
}

export const dialogs: DialogHost = {
  ask: async (options) => (await showBox({ type: 'question', ...options })).response,
  // The shell's own error box stops the whole process until it is closed.
  showError: (title, detail) =>
    void showBox({ type: 'error', title, message: title, detail, buttons: ['OK'] }),
  async chooseSavePath({ parent, ...wanted }) {
    const options = onlySet(wanted);
    const above = parent && BrowserWindow.fromId(parent.id);
    const { canceled, filePath } = await (above
      ? dialog.showSaveDialog(above, options)
      : dialog.showSaveDialog(options));
    return canceled ? null : filePath;
  },
};
