/** Process names that the operating system reports in a form unfit to show. */
export const APP_DISPLAY_NAMES: ReadonlyMap<string, string> = new Map([
  ['msedge', 'Microsoft Edge'],
  ['olk', 'Outlook'],
  ['outlook', 'Outlook'],
  ['whatsapp.root', 'WhatsApp'],
  ['ms-teams', 'Microsoft Teams'],
  ['onenote', 'OneNote'],
  ['winword', 'Word'],
  ['excel', 'Excel'],
  ['powerpnt', 'PowerPoint'],
  ['chatgpt', 'ChatGPT'],
  ['windowsterminal', 'Terminal'],
  ['taskmgr', 'Task Manager'],
  ['zoom.us', 'Zoom'],
]);
