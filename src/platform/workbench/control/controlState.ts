import type { AppWindow, MenuItem, OsName } from '../../platform.ts';
import type { Desk } from '../desk.ts';
import type { AgentPrompt } from '../playedAgents.ts';
import type { PlayedPush } from '../playedRepositories.ts';
import type { Conversation } from '../playedWindows/playedApps.ts';
import type { DesktopApplication, ScriptedDesktop } from '../scriptedDesktop.ts';
import type { PageInput } from '../window.ts';

/** The control page's content: everything around the program at one moment, as plain data. */
export interface ControlState {
  os: OsName;
  /** Nobody sees the program's windows but this page. */
  headless: boolean;
  applications: DesktopApplication[];
  front: string | null;
  atKeyboard: boolean;
  locked: boolean;
  asleep: boolean;
  online: boolean;
  timeZone: string;
  granted: ScriptedDesktop['granted'];
  tray: { toolTip: string; items: TrayEntry[] };
  notices: { id: number; title: string; body: string; atMs: number; open: boolean }[];
  questions: {
    id: number;
    title: string;
    message: string;
    detail: string;
    buttons: string[];
    path?: string;
  }[];
  outside: Desk['outside'];
  windows: ShownWindow[];
}

export interface ShownWindow {
  id: number;
  role: AppWindow['role'];
  title: string;
  state: WindowState;
  paintedAtMs: number | null;
  size: { width: number; height: number };
}

export type WindowState = 'shown' | 'hidden' | 'minimized';

export interface TrayEntry {
  label: string;
  enabled: boolean;
  items?: TrayEntry[];
}

/** What the program and its browser have used of the real computer so far. */
export interface Usage {
  cpuSec: number;
  browserCpuSec: number;
  memoryBytes: number;
}

/** The actions of the control page. */
export type ControlAction =
  | { do: 'front'; application: { name: string } & Partial<DesktopApplication> }
  | { do: 'change'; application: { name: string } & Partial<DesktopApplication> }
  | { do: 'quit'; name: string }
  | { do: 'type' }
  | { do: 'open'; conversation: Conversation }
  | { do: 'write'; line: string }
  | { do: 'receive'; line: string }
  | { do: 'prompt'; prompt: AgentPrompt }
  | { do: 'push'; push: PlayedPush }
  | { do: 'leave'; forSec?: number }
  | { do: 'lock'; on: boolean }
  | { do: 'sleep'; on: boolean }
  | { do: 'network'; on: boolean }
  | { do: 'timeZone'; zone: string }
  | { do: 'grant'; permission: keyof ScriptedDesktop['granted']; on: boolean }
  | { do: 'tray'; path: number[] }
  | { do: 'notice'; id: number }
  | { do: 'answer'; id: number; button: number; path?: string }
  | { do: 'openProgram' }
  | { do: 'openAddress'; url: string }
  | { do: 'closeWindow'; id: number }
  | { do: 'input'; id: number; input: PageInput }
  | { do: 'shutDown' };

export function toTrayEntries(items: MenuItem[]): TrayEntry[] {
  return items.map((item) => {
    if (item.type === 'separator') return { label: '', enabled: false };
    if (item.type === 'submenu') {
      return { label: item.label, enabled: true, items: toTrayEntries(item.items) };
    }
    return { label: item.label, enabled: item.enabled !== false };
  });
}
