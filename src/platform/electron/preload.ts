import { contextBridge, ipcRenderer } from 'electron';
import { createDesktopApi } from '../../bridge/createDesktopApi.ts';
import type { Answer } from './channels.ts';
import { readPageValues } from './givenPageValues.ts';

/** Runs before a page, apart from its scripts, and gives it `desktopAPI` and nothing else. */
const desktopApi = createDesktopApi({
  platform: process.platform as 'darwin' | 'win32',
  pageValues: readPageValues(process.argv),
  async invoke(channel, ...args) {
    const answer = (await ipcRenderer.invoke(channel, ...args)) as Answer;
    if ('refusal' in answer) throw new Error(answer.refusal);
    return answer.value;
  },
  send: (channel, ...args) => ipcRenderer.send(channel, ...args),
  on(channel, listener) {
    const hear = (_event: unknown, payload: unknown) => listener(payload);
    ipcRenderer.on(channel, hear);
    return () => void ipcRenderer.off(channel, hear);
  },
});
contextBridge.exposeInMainWorld('desktopAPI', desktopApi);
