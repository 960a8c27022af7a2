import type { ParentPort } from '../../src/platform/platform.ts';

/** What a utility process of the shell finds for its messages. */
const parentPort: ParentPort = {
  on: (_event, listener) => void process.on('message', (data) => listener({ data })),
  postMessage: (message) => void process.send?.(message),
};
Object.assign(process, { parentPort });
