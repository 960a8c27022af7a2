import { type ChildProcess, fork } from 'node:child_process';
import { join } from 'node:path';
import { isLocalBackend, LOCAL_BACKEND_URL } from '@workmosaic/shared';
import { appConfig } from '../utils/appConfig.ts';
import { getDesktopRoot } from '../utils/paths.ts';

/** A busy computer takes long to start it; whoever signs in meanwhile waits. */
const START_LIMIT_MS = 60_000;
const PROBE_MS = 50;
const WATCH_MS = 10_000;

let own: ChildProcess | null = null;
/** The backend in use came with another program, or a person started it. */
let isOthers = false;
let wasTold = false;
process.once('exit', () => own?.kill());

/**
 * Starts the local backend unless a hosted one is configured, and waits until it answers. It is a process of its own
 * that ends with this one. A backend that runs already is used as it is. It holds the accounts, so when it ends, this
 * program waits until it is back: one of its own would refuse everybody's password.
 */
export async function startLocalBackend(dataFolder: string): Promise<void> {
  if (appConfig.supabaseUrl !== LOCAL_BACKEND_URL) return;
  const look = async () => {
    if (ownIsRunning()) return;
    if (await answers()) {
      isOthers = true;
      wasTold = false;
    } else if (isOthers)
      tellOnce(
        'The local backend does not answer any more. If it has ended, start it again; this program waits for it.',
      );
    else await startOwn(dataFolder);
  };
  await look();
  setInterval(look, WATCH_MS).unref();
}

async function startOwn(dataFolder: string): Promise<void> {
  if (ownIsRunning()) return;
  own = fork(backendEntry(), ['--data', dataFolder]);
  const giveUpMs = Date.now() + START_LIMIT_MS;
  while (Date.now() < giveUpMs) {
    // A backend mostly ends because another one has taken its address, so that one is asked before giving up.
    const hasEnded = !ownIsRunning();
    if (await answers()) return;
    if (hasEnded) break;
    await new Promise((resolve) => setTimeout(resolve, PROBE_MS));
  }
  tellOnce(
    `The local backend does not answer at ${LOCAL_BACKEND_URL}, and nobody can sign in. If another program listens there, end that one.`,
  );
}

/** Once for each time that it is away. */
function tellOnce(text: string): void {
  if (!wasTold) console.error(`[DESKTOP] ${text}`);
  wasTold = true;
}

function ownIsRunning(): boolean {
  return own?.exitCode === null && own.signalCode === null;
}

const answers = () => isLocalBackend(LOCAL_BACKEND_URL);

/** Built when this code is, else the source that it is built from. */
function backendEntry(): string {
  const isSource = import.meta.filename.endsWith('.ts');
  return join(getDesktopRoot(), ...(isSource ? ['backend', 'main.ts'] : ['dist-main', 'backend.js']));
}
