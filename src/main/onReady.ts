import { messageOf } from '@workmosaic/shared';
import { logToFile } from '../utils/logToFile.ts';
import type { StartupContext } from './feature.ts';
import { features } from './features/index.ts';
import { AFTER_SERVICES, BEFORE_SERVICES, SERVICES, type StepName } from './order.ts';
import { endWait, whileUnreadable } from './whileUnreadable.ts';

/** Resolves once the start is over, or has to wait for a file. It goes on by itself then. */
export function onReady(context: StartupContext): Promise<void> {
  return new Promise((resolve, reject) => {
    start({ ...context, onWait: resolve }).then(resolve, reject);
  });
}

interface Start extends StartupContext {
  onWait(): void;
}

async function start(context: Start): Promise<void> {
  await runSteps(BEFORE_SERVICES, context);
  if (!(await initializeBackend(context))) {
    console.error('[DESKTOP] Backend initialization failed - app will run in UI-only mode');
    logToFile('Backend initialization FAILED — running in UI-only mode');
    return;
  }
  if (context.state.isQuitting) return;
  logToFile('Backend initialized successfully');
  await runSteps(AFTER_SERVICES, context);
  endWait(context.state);
  console.log('[DESKTOP] App initialized');
}

/** False when a step threw: what was built until then keeps running, and the program goes on without the rest. */
async function initializeBackend(context: Start): Promise<boolean> {
  try {
    await runSteps(SERVICES, context);
    return true;
  } catch (error) {
    console.error('[DESKTOP] Backend initialization failed:', messageOf(error));
    logToFile(`Backend initialization failed at ${messageOf(error)}`);
    return false;
  }
}

/** A failure ends the run and names its step. A quit ends it too: what began after the releases would never stop. */
async function runSteps(names: readonly StepName[], context: Start): Promise<void> {
  for (const name of names) {
    if (context.state.isQuitting) return;
    try {
      for (const step of features.flatMap(({ steps }) => steps?.[name] ?? []))
        await whileUnreadable(context, () => step(context), context.onWait);
    } catch (error) {
      throw new Error(`${name}: ${messageOf(error)}`, { cause: error });
    }
  }
}
