import logo from '../assets/logo.svg';
import { desktopApi } from '../desktopApi.ts';

export const BRIDGE_PLATFORM = desktopApi()?.platform ?? 'darwin';
export const IS_MAC = BRIDGE_PLATFORM === 'darwin';
export const IS_WINDOWS = BRIDGE_PLATFORM === 'win32';

/** The operating system's name for its list of programs started at login. */
export const LOGIN_ITEMS_LABEL = IS_MAC ? 'Login Items' : 'Startup apps';

export const CLAUDE_CONNECTED_MESSAGE = IS_WINDOWS
  ? 'Connected. Quit Claude Desktop from its tray icon, then reopen it.'
  : 'Connected. Restart Claude Desktop to finish.';

export const LOGO_URL = logo;
