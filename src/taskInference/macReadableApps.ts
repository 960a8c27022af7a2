/** Whether an application's window text can be read on macOS. Names vary by release, so parts of them decide. */
export function hasExtractor(appName: unknown): boolean {
  const name = typeof appName === 'string' ? appName.toLowerCase() : '';
  return (
    ['slack', 'discord', 'obsidian', 'claude'].some((app) => name.includes(app)) ||
    (name.includes('notion') && !name.includes('calendar') && !name.includes('mail')) ||
    (name.includes('chatgpt') && !name.includes('atlas'))
  );
}
