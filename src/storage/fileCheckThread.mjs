import { createRequire } from 'node:module';
import { parentPort, workerData } from 'node:worker_threads';
import { copyRows, probeFile, readAhead } from './fileCheck.mjs';

/** Does one job on a file and ends. */
const DB = createRequire(import.meta.url)('better-sqlite3');
const { check, staysOpen, copy } = workerData;
if (check) readAhead(check, staysOpen);
parentPort.postMessage(check ? probeFile(check, DB) : copyRows(copy, DB));
