/** A process that uses sound, and the application that it works for. */
export interface SoundUser {
  pid: number;
  bundleId: string;
  name: string;
  responsiblePid: number;
  responsibleName: string;
}

/** What the system tells a program that calls its libraries. */
export interface SystemCalls {
  /** Who uses a microphone, or is heard. */
  soundUsers(direction: 'input' | 'output'): SoundUser[];
  /** Of the application's focused window; empty where it has none. */
  windowTitle(pid: number): string;
}

export type SystemQuestion = [id: number, call: keyof SystemCalls, about: unknown];
export type SystemAnswer = [id: number, answer: unknown, failure: string | null];
