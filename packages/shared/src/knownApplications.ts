import { APP_DISPLAY_NAMES } from './appDisplayNames.ts';

/**
 * One application a line, by the names that systems, Start menus, folders and people have for it, where they are more
 * than another spelling. Two programs that a person tells apart never share a line.
 */
export const NAMES_OF_ONE_APPLICATION: readonly (readonly string[])[] = [
  ['Google Chrome', 'Chrome'],
  ['Microsoft Edge', 'Edge'],
  ['Firefox', 'Mozilla Firefox'],
  ['Opera', 'Opera Browser'],

  ['Microsoft Word', 'Word', 'WINWORD'],
  ['Microsoft Excel', 'Excel'],
  ['Microsoft PowerPoint', 'PowerPoint', 'POWERPNT'],
  ['Microsoft Outlook', 'Outlook', 'olk', 'Outlook (new)', 'Outlook (classic)', 'Outlook for Windows'],
  ['Microsoft OneNote', 'OneNote', 'OneNote for Windows 10'],
  ['Microsoft Access', 'Access', 'MSACCESS'],
  ['Microsoft Publisher', 'Publisher', 'MSPUB'],
  ['Microsoft Visio', 'Visio'],
  ['Microsoft Project', 'Project', 'WINPROJ'],
  [
    ...['Microsoft Teams', 'Teams', 'ms-teams', 'MSTeams'],
    ...['Microsoft Teams classic', 'Microsoft Teams (work or school)'],
  ],
  ['Microsoft OneDrive', 'OneDrive'],
  ['Microsoft To Do', 'To Do'],
  ['Skype for Business', 'lync'],
  ['LibreOffice', 'soffice', 'soffice.bin', 'LibreOffice Writer', 'LibreOffice Calc', 'LibreOffice Impress'],

  ['Visual Studio Code', 'VS Code', 'Code'],
  ['Visual Studio Code - Insiders', 'Code - Insiders'],
  ['Visual Studio', 'Microsoft Visual Studio', 'devenv'],
  ['Android Studio', 'studio64'],
  [
    'IntelliJ IDEA',
    'IntelliJ IDEA Community Edition',
    'IntelliJ IDEA CE',
    'IntelliJ IDEA Ultimate',
    'idea64',
  ],
  ['PyCharm', 'PyCharm Community Edition', 'PyCharm CE', 'PyCharm Professional Edition', 'pycharm64'],
  ['Rider', 'JetBrains Rider', 'rider64'],
  ...['CLion', 'DataGrip', 'GoLand', 'PhpStorm', 'RubyMine', 'RustRover', 'WebStorm'].map((name) => [
    name,
    `${name}64`,
  ]),
  ['iTerm', 'iTerm2'],

  ['Zoom', 'zoom.us', 'Zoom Workplace', 'Zoom Meetings'],
  ['Webex', 'CiscoCollabHost'],
  ['WhatsApp', 'WhatsApp.Root', 'WhatsApp Desktop'],
  ['Telegram', 'Telegram Desktop'],
  ['WeChat', 'Weixin'],

  ['Adobe Photoshop', 'Photoshop'],
  ['Adobe Illustrator', 'Illustrator'],
  ['Adobe InDesign', 'InDesign'],
  ['Adobe After Effects', 'AfterFX'],
  ['Adobe Premiere Pro', 'Premiere Pro'],
  ['Adobe Lightroom', 'Lightroom'],
  ['Adobe Acrobat', 'Acrobat', 'Adobe Acrobat DC'],
  ['Adobe Acrobat Reader', 'Acrobat Reader', 'Adobe Acrobat Reader DC', 'Adobe Reader', 'AcroRd32'],
  ['DaVinci Resolve', 'Resolve'],
  ['OBS Studio', 'OBS', 'obs64'],
  ['VLC media player', 'VLC'],

  ['Steam', 'Steam Helper', 'steamwebhelper'],
  ['Epic Games Launcher', 'Epic Games'],
  ['League of Legends', 'LeagueClient', 'LeagueClientUx', 'LeagueClientUxRender'],
  ['VALORANT', 'VALORANT-Win64-Shipping'],
  ['Fortnite', 'FortniteClient-Win64-Shipping'],
  ['Roblox', 'Roblox Player', 'RobloxPlayerBeta'],
  ['World of Warcraft', 'Wow', 'World of Warcraft Launcher'],
  ['Battle.net', 'Battle.net Launcher'],
  ['EA', 'EA app', 'EADesktop'],
  ['GOG GALAXY', 'GalaxyClient'],
  ['Ubisoft Connect', 'upc'],
  ['Minecraft', 'Minecraft.Windows'],

  ['File Explorer', 'Windows Explorer', 'explorer'],
  ['Command Prompt', 'cmd'],
  ['Git Bash', 'mintty'],
  ['Windows PowerShell', 'PowerShell'],
  ['PowerShell 7', 'pwsh'],
  ['Windows Terminal', 'Terminal'],
  ['Settings', 'SystemSettings', 'System Settings', 'System Preferences'],
  ['Calculator', 'CalculatorApp'],
  ['Remote Desktop Connection', 'mstsc'],
  ['Paint', 'mspaint'],
  ['Photos', 'Microsoft Photos', 'Microsoft.Photos'],
  ['Media Player', 'Microsoft.Media.Player'],
  ['Microsoft Store', 'WinStore.App'],
  ['Xbox', 'XboxPcApp'],
];

/** Also what this program itself shows in place of a system's name. */
export const KNOWN_APPLICATIONS: readonly (readonly string[])[] = [
  ...NAMES_OF_ONE_APPLICATION,
  ...APP_DISPLAY_NAMES.entries(),
];
