import { COMMON_DEFAULTS, isRecord, recordsOf, type Settings, textOf } from '@workmosaic/shared';
import type { Command, CommandRouter, DispatchContext } from '../commands/index.ts';
import type { AppWindow } from '../platform/platform.ts';
import { COUNTERS, malformedSetting } from '../settings/index.ts';
import { raiseWindow } from '../utils/raiseWindow.ts';
import type { Timers } from '../utils/timers.ts';
import type { DemoLink } from './demoLink.ts';
import { isBlockEvent, withCutTexts } from './payloads.ts';
import { TakenReports } from './takenReports.ts';

/** What the inference engine takes from browsers. */
export interface ActivitySink {
  onActivityEntry(payload: unknown): void;
  onActivityDelta(payload: unknown): void;
}

/** The outcome of a request. Over HTTP it is the answer; a socket gets no answer, and a failure is only logged. */
export interface Answer {
  success: boolean;
  error?: string;
  /** 200 unless the request itself was wrong. */
  httpStatus?: number;
}

interface Needs {
  getCommandRouter(): Pick<CommandRouter, 'dispatch'> | null;
  getActivitySink(): ActivitySink | null | undefined;
  getMainWindow(): AppWindow | null;
  demo: DemoLink;
  timers: Timers;
}

/** Settings of the account that only this program changes: what it counts or finds out, and what leaves the computer. */
const NOT_FOR_EXTENSIONS: readonly string[] = [
  ...COUNTERS,
  'blocks_left',
  'timezone',
  'onboarding_completed',
  'daily_email_enabled',
  'daily_email_time',
];

/** An extension may send back all the settings it knows, and would bring old ones of the others. */
const isForExtensions = (key: string) =>
  Object.hasOwn(COMMON_DEFAULTS, key) && !NOT_FOR_EXTENSIONS.includes(key);

const DONE: Answer = { success: true };
const NO_WINDOW: Answer = { success: false, error: 'Main window not available' };
const NO_ROUTER: Answer = { success: false, error: 'no router' };

/** The extensions' requests, the same by socket and by HTTP. */
export class ExtensionCommands {
  readonly #needs: Needs;
  readonly #taken = new TakenReports();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  updateSettings(given: unknown, context: DispatchContext): Promise<Answer> | Answer {
    const entries = isRecord(given) ? Object.entries(given) : [];
    const updates: Partial<Settings> = Object.fromEntries(entries.filter(([key]) => isForExtensions(key)));
    const malformed = malformedSetting(updates);
    if (malformed !== null) {
      return { success: false, error: `Unusable value for the setting ${malformed}`, httpStatus: 400 };
    }
    const command: Command = { type: 'SETTINGS_UPDATE', updates };
    return this.#dispatch(command, context, {
      success: false,
      error: 'Command router unavailable',
      httpStatus: 500,
    });
  }

  async fireBlock(
    payload: Record<string, unknown>,
    context: DispatchContext,
    transport: 'ws' | 'http',
  ): Promise<Answer> {
    if (!isBlockEvent(payload)) return { success: false, error: 'Unusable block event', httpStatus: 400 };
    const { id } = payload;
    if (id && !this.#taken.add({ id })) return DONE;
    // The type comes last: a sender can't turn a block into another command.
    const answer = await this.#dispatch({ ...payload, type: 'BLOCK_FIRED' } as Command, context);
    if (id && !answer.success) this.#taken.delete({ id });
    this.#needs.demo.handleBlockFired(payload, transport);
    return answer;
  }

  useUnblock(context: DispatchContext): Promise<Answer> {
    return this.#dispatch({ type: 'USE_UNBLOCK' }, context);
  }

  async #dispatch(command: Command, context: DispatchContext, noRouter = NO_ROUTER): Promise<Answer> {
    const router = this.#needs.getCommandRouter();
    if (!router) return noRouter;
    const result = await router.dispatch(command, context);
    return result?.ok === false ? { success: false, error: result.reason } : DONE;
  }

  reportActivity(payload: Record<string, unknown>): Answer {
    const isDated = Number.isFinite(Date.parse(textOf(payload.focus_start)));
    this.#report(payload, isDated, (sink, visit) => sink.onActivityEntry(visit));
    return DONE;
  }

  reportTypedLines(payload: Record<string, unknown>): Answer {
    const isDated = recordsOf(payload.rows).some(({ ts }) => Number.isFinite(ts));
    this.#report(payload, isDated, (sink, lines) => sink.onActivityDelta(lines));
    return DONE;
  }

  /** Without a time in it, a report that says the same as an earlier one may still be another. */
  #report(
    payload: Record<string, unknown>,
    isDated: boolean,
    tell: (sink: ActivitySink, report: unknown) => void,
  ): void {
    const sink = this.#needs.getActivitySink();
    // An extension that polls has another id after each handshake.
    const { clientId: _, ...report } = withCutTexts(payload) as Record<string, unknown>;
    if (sink && (!isDated || this.#taken.add(report))) tell(sink, report);
  }

  focusApp(): Answer {
    return raiseWindow(this.#needs.getMainWindow(), this.#needs.timers) ? DONE : NO_WINDOW;
  }

  openSettings(): Answer {
    const answer = this.focusApp();
    if (!answer.success) return answer;
    this.#needs
      .getMainWindow()
      ?.loadPage({ route: '/' })
      .catch((error: unknown) => console.error('[LocalServer] Could not open the first page:', error));
    return answer;
  }

  openBugReport(): Answer {
    const answer = this.focusApp();
    if (answer.success) this.#needs.getMainWindow()?.push('help:open', { topic: 'Bug report' });
    return answer;
  }
}
