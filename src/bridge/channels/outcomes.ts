/** Requests about what got done, the learned profile, edits of stretches and the export. */
export interface OutcomesChannels {
  'tasks:renameGroup': (args: unknown) => unknown;
  'done:getDayEntries': (localDate: string) => unknown;
  'done:getRangeEntries': (range: unknown) => unknown;
  'profile:get': () => unknown;
  'profile:answer': (answer: { id: string; yes: boolean }) => unknown;
  'profile:undo': () => unknown;
  'profile:edit': (edit: { entryId: string; text: string }) => unknown;
  'profile:remove': (entry: { entryId: string }) => unknown;
  'profile:runNow': () => unknown;
  'edits:runNow': () => unknown;
  'taskExport:range': (args: unknown) => unknown;
}
