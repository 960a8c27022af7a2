import { APP_DISPLAY_NAMES } from './appDisplayNames.ts';

/**
 * One application a line, by the names that systems, Start menus, folders and people have for it, where they are more
 * than another spelling. Two programs that a person tells apart never share a line.
 */
export const NAMES_OF_ONE_APPLICATION: readonly (readonly string[])[] = [
  ['Google Chrome', 'Chrome'],
  ['Microsoft Edge', 'Edge'],
  ['Firefox', 'Mozilla Firefox'],
  ['Safari', 'Apple Safari'],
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
  ['WPS Office', 'wps', 'wpp'],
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
  ['Sublime Text', 'Sublime'],
  ['Docker Desktop', 'Docker'],

  ['ChatGPT', 'OpenAI ChatGPT'],
  ['Claude', 'Claude Desktop'],
  ['1Password', '1Password 7', '1Password 8'],
  ['Thunderbird', 'Mozilla Thunderbird'],

  ['Messages', 'Apple Messages', 'iMessage', 'iMessages'],
  ['Messenger', 'Facebook Messenger', 'Facebook Messenger for Desktop'],
  ['Signal', 'Signal Desktop', 'Signal Messenger', 'Signal Private Messenger'],
  ['Zoom', 'zoom.us', 'Zoom Workplace', 'Zoom Meetings'],
  ['Webex', 'CiscoCollabHost'],
  ['WhatsApp', 'WhatsApp.Root', 'WhatsApp Desktop', 'WhatsApp Messenger'],
  ['Telegram', 'Telegram Desktop', 'Telegram Messenger'],
  ['WeChat', 'Weixin'],

  ['Adobe Photoshop', 'Photoshop'],
  ['Adobe Illustrator', 'Illustrator'],
  ['Adobe InDesign', 'InDesign'],
  ['Adobe After Effects', 'After Effects', 'AfterFX'],
  ['Adobe Premiere Pro', 'Premiere Pro', 'Premiere'],
  ['Adobe Lightroom', 'Lightroom'],
  ['Adobe Acrobat', 'Acrobat', 'Adobe Acrobat DC'],
  ['Adobe Acrobat Reader', 'Acrobat Reader', 'Adobe Acrobat Reader DC', 'Adobe Reader', 'AcroRd32'],
  ['PDF-XChange Editor', 'PDFXEdit'],
  ['Affinity Designer', 'Affinity Designer 2'],
  ['Affinity Photo', 'Affinity Photo 2'],
  ['Affinity Publisher', 'Affinity Publisher 2'],
  ['CorelDRAW', 'CorelDRW'],
  ['AutoCAD', 'Autodesk AutoCAD', 'acad'],
  ['AutoCAD LT', 'acadlt'],
  ['Revit', 'Autodesk Revit'],
  ['Inventor', 'Autodesk Inventor'],
  ['Autodesk Fusion', 'Autodesk Fusion 360', 'Fusion360'],
  ['Rhino', 'Rhinoceros'],
  ['SOLIDWORKS', 'SLDWORKS'],
  ['DaVinci Resolve', 'Resolve'],
  ['OBS Studio', 'OBS', 'obs64'],
  ['VLC media player', 'VLC'],
  ['QuickTime Player', 'QuickTime'],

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

  ['Calendar', 'Apple Calendar', 'iCal'],
  ['Books', 'Apple Books', 'iBooks'],
  ...[
    ...['Contacts', 'FaceTime', 'Keynote', 'Mail', 'Maps', 'Music', 'Notes', 'Numbers', 'Pages', 'Podcasts'],
    ...['Preview', 'Reminders', 'TV'],
  ].map((name) => [name, `Apple ${name}`]),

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
  // A Mac and Windows have each its own of that name.
  ['Photos', 'Microsoft Photos', 'Microsoft.Photos', 'Apple Photos'],
  ['Media Player', 'Microsoft.Media.Player'],
  ['Microsoft Store', 'WinStore.App'],
  ['Xbox', 'XboxPcApp'],
];

/** People say "MS Word" for Microsoft's. */
const withShortMaker = (names: readonly string[]) => [
  ...names,
  ...names.filter((name) => name.startsWith('Microsoft ')).map((name) => name.replace('Microsoft', 'MS')),
];

/** Also what this program itself shows in place of a system's name. */
export const KNOWN_APPLICATIONS: readonly (readonly string[])[] = [
  ...NAMES_OF_ONE_APPLICATION.map(withShortMaker),
  ...APP_DISPLAY_NAMES.entries(),
];
