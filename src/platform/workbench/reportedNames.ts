import type { OsName } from '../platform.ts';

/** What a real system has of an application beside the name that it reports for its windows. */
interface ReportedApplication {
  /** The bundle of a Mac, or the folder of the program below the one where Windows keeps programs. */
  place?: string;
  /** What a Mac's list of processes calls it. */
  process?: string;
  /** Has windows, but no place in a Mac's Dock. */
  isAccessory?: true;
  /** What the program's file says of it, on Windows. */
  description?: string;
  /** Its entry in the Start menu, where that has another name. A packaged application has none there. */
  shortcut?: { name: string; program?: string; arguments?: string } | null;
  /** Its window belongs to the process that Windows has for the windows of such applications. */
  hosted?: true;
  /** The program that starts the one with the window, and starts it anew when that ends. It has no window itself. */
  starter?: string;
  /** Goes on in the notification area when its window is closed. */
  staysInTray?: true;
}

const LEAGUE = {
  place: 'Riot Games/League of Legends',
  shortcut: {
    name: 'League of Legends',
    program: 'Riot Games/Riot Client/RiotClientServices.exe',
    arguments: '--launch-product=league_of_legends --launch-patchline=live',
  },
};
const office = (description: string, name: string) => ({
  place: 'Microsoft Office/root/Office16',
  description,
  shortcut: { name },
});

/** By the reported name; any other application has that one name everywhere. */
const APPLICATIONS: Record<OsName, Readonly<Record<string, ReportedApplication>>> = {
  darwin: {
    Code: { place: 'Visual Studio Code', process: 'Electron' },
    iTerm2: { place: 'iTerm' },
    'Acrobat Reader': { place: 'Adobe Acrobat Reader' },
    // A German system translates some names.
    Notizen: { place: 'Notes' },
    // It begins with an invisible mark.
    '\u200eWhatsApp': { place: 'WhatsApp' },
    'Steam Helper': {
      place: 'Steam.app/Contents/MacOS/Frameworks/Steam Helper',
      isAccessory: true,
      starter: 'Steam.app/Contents/MacOS/steam_osx',
    },
  },
  win32: {
    chrome: {
      place: 'Google/Chrome/Application',
      description: 'Google Chrome',
      shortcut: { name: 'Google Chrome' },
    },
    firefox: { place: 'Mozilla Firefox', description: 'Firefox', shortcut: { name: 'Firefox' } },
    msedge: {
      place: 'Microsoft/Edge/Application',
      description: 'Microsoft Edge',
      shortcut: { name: 'Microsoft Edge' },
    },
    brave: {
      place: 'BraveSoftware/Brave-Browser/Application',
      description: 'Brave Browser',
      shortcut: { name: 'Brave' },
    },
    WINWORD: office('Microsoft Word', 'Word'),
    EXCEL: office('Microsoft Excel', 'Excel'),
    POWERPNT: office('Microsoft PowerPoint', 'PowerPoint'),
    OUTLOOK: office('Microsoft Outlook', 'Outlook (classic)'),
    olk: { description: 'Microsoft Outlook', shortcut: null },
    'ms-teams': { description: 'Microsoft Teams', shortcut: null, staysInTray: true },
    'WhatsApp.Root': { description: 'WhatsApp.Root', shortcut: null },
    CalculatorApp: { description: 'CalculatorApp.exe', shortcut: null, hosted: true },
    Solitaire: { description: 'Solitaire.exe', shortcut: null, hosted: true },
    Code: {
      place: 'Microsoft VS Code',
      description: 'Visual Studio Code',
      shortcut: { name: 'Visual Studio Code' },
    },
    idea64: {
      place: 'JetBrains/IntelliJ IDEA 2023.2.1/bin',
      description: 'IntelliJ IDEA',
      shortcut: { name: 'IntelliJ IDEA 2023.2.1' },
    },
    Zoom: { place: 'Zoom/bin', description: 'Zoom Meetings', shortcut: { name: 'Zoom Workplace' } },
    Spotify: { staysInTray: true },
    Discord: {
      staysInTray: true,
      place: 'Discord/app-1.0.9163',
      shortcut: {
        name: 'Discord',
        program: 'Discord/Update.exe',
        arguments: '--processStart Discord.exe',
      },
    },
    EpicGamesLauncher: {
      staysInTray: true,
      place: 'Epic Games/Launcher/Portal/Binaries/Win64',
      shortcut: { name: 'Epic Games Launcher' },
    },
    steamwebhelper: {
      place: 'Steam/bin/cef/cef.win7x64',
      starter: 'Steam/steam.exe',
      staysInTray: true,
      description: 'Steam Client WebHelper',
      shortcut: { name: 'Steam', program: 'Steam/steam.exe' },
    },
    LeagueClient: LEAGUE,
    LeagueClientUx: { ...LEAGUE, starter: 'Riot Games/League of Legends/LeagueClient.exe' },
    'League of Legends': {
      ...LEAGUE,
      place: 'Riot Games/League of Legends/Game',
      description: 'League of Legends (TM) Client',
    },
    'notepad++': {
      place: 'Notepad++',
      description: 'Notepad++ : a free (GNU) source code editor',
      shortcut: { name: 'Notepad++' },
    },
    // Known to no table, and called quite differently in the Start menu.
    fstudio: { place: 'Foo Works/bin', description: 'FW Desktop', shortcut: { name: 'Foo Studio' } },
  },
  linux: {},
};

export const reportedApplication = (os: OsName, name: string): ReportedApplication =>
  (Object.hasOwn(APPLICATIONS[os], name) && APPLICATIONS[os][name]) || {};

/** Where the program lies that starts this one. */
export function starterOf(os: OsName, { name, path }: { name: string; path: string }): string | null {
  const { starter, place = name } = reportedApplication(os, name);
  if (!starter) return null;
  const ownPlace = os === 'darwin' ? `${place}.app` : `${place}/${name}.exe`;
  return path.slice(0, -ownPlace.length) + (path.includes('\\') ? starter.replaceAll('/', '\\') : starter);
}
