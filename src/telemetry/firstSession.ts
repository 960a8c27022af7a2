import { join } from 'node:path';
import { isRecord, ONE_DAY_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { Stop } from '../platform/platform.ts';
import type { Clock } from '../utils/timers.ts';
import type { Capture } from './capture.ts';
import { oneAtATime, readMarker, writeMarker } from './marker.ts';

const FIRST_SESSION_WINDOW_MS = ONE_DAY_MS;
const CHECKPOINT_MINUTES = [5, 15, 60, 240];
/** Sent later, a checkpoint would misstate how things stood at its minute. */
const LATE_TOLERANCE_MS = 10 * ONE_MINUTE_MS;
const TICK_MS = ONE_MINUTE_MS;

export interface FirstSessionNeeds {
  captureFromMain: Capture['captureFromMain'];
  /** When the onboarding was completed, in epoch milliseconds. */
  completedAt(): number | null;
  /** The state of the installation, in flags and counts. */
  status(): object;
  userDataDir: string;
  clock: Clock;
}

/**
 * Reports the state of a new installation at several moments after the onboarding. Most installations that are given up
 * go silent within minutes of it.
 */
export class FirstSessionTelemetry {
  readonly #needs: FirstSessionNeeds;
  readonly #markerPath: string;
  readonly #tick = oneAtATime('first-session', () => this.#sendDue());
  #stopTicking: Stop | null = null;

  constructor(needs: FirstSessionNeeds) {
    this.#needs = needs;
    this.#markerPath = join(needs.userDataDir, 'first-session.json');
    this.noteOnboardingCompleted();
  }

  noteOnboardingCompleted(): void {
    if (this.#stopTicking || this.#sessionStart() === null) return;
    this.#stopTicking = this.#needs.clock.every(TICK_MS, this.#tick);
    this.#tick();
  }

  noteMainWindowHidden(): void {
    const { captureFromMain, status, clock } = this.#needs;
    const completedAtMs = this.#sessionStart();
    if (completedAtMs === null || completedAtMs > clock.now()) return;
    const minutes_since_onboarding = Math.round((clock.now() - completedAtMs) / ONE_MINUTE_MS);
    void captureFromMain('first_session_window_closed', { ...status(), minutes_since_onboarding });
  }

  stopFirstSessionTelemetry(): void {
    this.#stopTicking?.();
    this.#stopTicking = null;
  }

  /** Null outside the first session. */
  #sessionStart(): number | null {
    const completedAt = this.#needs.completedAt();
    return completedAt && this.#needs.clock.now() - completedAt <= FIRST_SESSION_WINDOW_MS
      ? completedAt
      : null;
  }

  async #sendDue(): Promise<void> {
    const { captureFromMain, status, clock } = this.#needs;
    const completedAtMs = this.#sessionStart();
    if (completedAtMs === null) return this.stopFirstSessionTelemetry();
    const marker = await readMarker(this.#markerPath);
    const sent =
      marker.completed_at_ms === completedAtMs && isRecord(marker.checkpoints) ? marker.checkpoints : {};
    const { send, missed } = dueCheckpoints({ completedAtMs, sent, now: clock.now() });
    const recorded = missed.map((minutes) => [minutes, 'missed']);
    for (const minutes of send) {
      const isTaken = await captureFromMain('first_session_status', {
        ...status(),
        checkpoint_minutes: minutes,
      });
      if (isTaken) recorded.push([minutes, 'sent']);
    }
    if (recorded.length === 0) return;
    const checkpoints = { ...sent, ...Object.fromEntries(recorded) };
    await writeMarker(this.#markerPath, { completed_at_ms: completedAtMs, checkpoints });
  }
}

export function dueCheckpoints(at: { completedAtMs: number; sent: Record<string, unknown>; now: number }) {
  const lateMs = (minutes: number) => at.now - at.completedAtMs - minutes * ONE_MINUTE_MS;
  const due = CHECKPOINT_MINUTES.filter((minutes) => !at.sent[minutes] && lateMs(minutes) >= 0);
  return {
    send: due.filter((minutes) => lateMs(minutes) <= LATE_TOLERANCE_MS),
    missed: due.filter((minutes) => lateMs(minutes) > LATE_TOLERANCE_MS),
  };
}
