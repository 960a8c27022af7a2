import type { Settings } from '@workmosaic/shared';
import type { AccountUser } from '../bridge/channels/auth.ts';
import type { StatsSnapshot, TimelinePart } from '../bridge/channels/blocking.ts';
import type { RunsForRange } from '../bridge/channels/timeline.ts';
import { desktopApi } from './desktopApi.ts';

/** How long the first drawing waits for the answers. Without them the page comes up empty, and fills as they arrive. */
const PATIENCE_MS = 300;

/** An answer from before the page is drawn. Undefined if it came too late, or if a push has outdated it since. */
export interface EarlyAnswer<Answer> {
  /** For the first drawing, which can do with the settings of a moment ago. */
  peek(): Answer | undefined;
  /** Returns the answer for the last time. Call it when you begin to listen for the pushes yourself. */
  take(): Answer | undefined;
}

export interface FirstAnswers {
  /** The program waits for this file, and nothing else is known until it can be read. */
  unreadableFile: string | null | undefined;
  onboardingCompleted: boolean | undefined;
  settings: EarlyAnswer<Partial<Settings>>;
  /** Undefined also while nobody is signed in. */
  user: EarlyAnswer<AccountUser>;
  snapshot: EarlyAnswer<StatsSnapshot>;
  /** The runs and named groups of the days that the first page shows. */
  stretches: EarlyAnswer<RunsForRange> & { days: readonly string[] };
  /**
   * The tab of the settings, if they were to open before the page could do that. Call it when the page listens for the
   * next such call.
   */
  takeSettingsTab(): string | undefined;
}

/** The part of the timeline to ask for first: today, with which the pages begin. */
export const newestPart = (): TimelinePart => ({
  since: new Date(new Date().setHours(0, 0, 0, 0)).toISOString(),
});

type Subscribe<Answer> = (early: Early<Answer>) => (() => void) | undefined;

class Early<Answer> implements EarlyAnswer<Answer> {
  #answer: Answer | undefined;
  #changes: Partial<Answer> | undefined;
  #isOver = false;
  readonly #unsubscribe: ReturnType<Subscribe<Answer>>;
  readonly arrived: Promise<void>;

  constructor(subscribe: Subscribe<Answer>, read: () => Promise<Answer | null | undefined> | undefined) {
    this.#unsubscribe = subscribe(this);
    this.arrived = Promise.resolve(read()).then(
      (answer) => {
        if (!this.#isOver) this.#answer = answer ?? undefined;
      },
      // The page then asks again by itself, and reports that failure.
      () => undefined,
    );
  }

  /** The first drawing shows the answer with these changes; whoever takes over asks again. */
  change(changes: Partial<Answer> = {}): void {
    this.#changes = { ...this.#changes, ...changes };
  }

  peek(): Answer | undefined {
    return this.#answer && { ...this.#answer, ...this.#changes };
  }

  take(): Answer | undefined {
    const answer = this.#changes ? undefined : this.#answer;
    this.end();
    return answer;
  }

  end(): void {
    this.#isOver = true;
    this.#answer = undefined;
    this.#unsubscribe?.();
  }
}

function hearSettingsTab() {
  const api = desktopApi();
  let called: string | undefined;
  const stops = [
    api?.onNavigateToSettings(() => {
      called = 'general';
    }),
    api?.onOpenSettingsTab((payload) => {
      called = payload?.tab ?? 'extensions';
    }),
  ];
  return () => {
    for (const stop of stops) stop?.();
    return called;
  };
}

async function readUnreadableFile(): Promise<string | null | undefined> {
  try {
    return await desktopApi()?.getUnreadableFile();
  } catch (error) {
    console.error('[App] Failed to ask for an unreadable file:', error);
    return undefined;
  }
}

async function readOnboarding(): Promise<boolean | undefined> {
  try {
    return await desktopApi()?.isOnboardingCompleted();
  } catch (error) {
    console.error('[App] Failed to check the onboarding:', error);
    return undefined;
  }
}

/**
 * Asks for what the main window shows first. Call it while the page's code is still loading: the page is then drawn
 * complete at once, and not piece by piece as one answer after the other arrives.
 */
export async function readFirstAnswers(days: readonly string[]): Promise<FirstAnswers> {
  const api = desktopApi();
  const takeSettingsTab = hearSettingsTab();
  const settings = new Early<Partial<Settings>>(
    // Most starts change some setting while the page loads. Dropping the answer for it would draw the wrong theme.
    (early) => api?.onSettingsChanged((changes) => early.change(changes)),
    () => api?.getSettings(),
  );
  const user = new Early<AccountUser>(
    (early) =>
      api?.auth.onAuthStateChange(() => {
        early.end();
        // They may belong to somebody else now.
        settings.change();
      }),
    async () => {
      const [isSignedIn, user] = await Promise.all([api?.auth.isAuthenticated(), api?.auth.getCurrentUser()]);
      return isSignedIn ? user : undefined;
    },
  );
  const snapshot = new Early<StatsSnapshot>(
    (early) => api?.stats.onEvent(() => early.end()),
    () => api?.stats.getSnapshot(newestPart()),
  );
  const stretches = new Early<RunsForRange>(
    (early) => api?.edits.onChanged(() => early.end()),
    () => api?.tasks.runsForRange({ fromDate: days[0], toDate: days[days.length - 1] }),
  );
  const [onboardingCompleted, unreadableFile] = await Promise.all([readOnboarding(), readUnreadableFile()]);
  const all = [settings, user, snapshot, stretches];
  await Promise.race([
    Promise.all(all.map(({ arrived }) => arrived)),
    new Promise((resolve) => setTimeout(resolve, PATIENCE_MS)),
  ]);
  for (const early of all) if (early.peek() === undefined) early.end();
  return {
    unreadableFile,
    onboardingCompleted,
    settings,
    user,
    snapshot,
    stretches: Object.assign(stretches, { days }),
    takeSettingsTab,
  };
}
