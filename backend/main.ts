import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { startBackend } from './server.ts';

/** Runs the local backend by itself: `--port` and `--data` choose its port and folder. */
const { values } = parseArgs({ options: { port: { type: 'string' }, data: { type: 'string' } } });
const backend = await startBackend({
  port: values.port ? Number(values.port) : undefined,
  dataFolder: resolve(values.data ?? '.data/workbench/backend'),
});
// A program that starts the backend prints the address itself.
if (!process.send) console.log(`Local backend: ${backend.url}\nIts mails:     ${backend.url}/mails`);
const end = () => void backend.stop().then(() => process.exit(0));
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, end);
// The backend ends with the program that started it, even if that one ended before the backend was ready.
process.once('disconnect', end);
if (process.connected === false) end();
