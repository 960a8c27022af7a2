import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import {
  cutText,
  equalsIgnoreCase,
  failed,
  isRecord,
  messageOf,
  parseJson,
  recordOf,
} from '@workmosaic/shared';
import type { WriteResult } from '../storage/index.ts';
import { replaceFileSync } from '../utils/atomicFile.ts';
import { readStoredFileSync } from '../utils/storedFile.ts';
import { type Correction, type ProfileEntry, render } from './profileEntries.ts';
import type { SignedInUser } from './signedInUser.ts';

/** The labeling function takes no more. */
export const MAX_CONTEXT_CHARS = 2000;
export const MAX_CORRECTIONS = 50;
const FILE_VERSION = 2;
const APP_NAME_MAX_CHARS = 60;

/** What was learned about the person's work. Its owner decides on the inner shape; here it is only kept. */
export interface WorkProfile {
  entries: ProfileEntry[];
  pending: unknown[];
  dismissed: string[];
  corrections: Correction[];
  /** Epoch milliseconds. */
  lastPassAt: number | null;
  undo?: unknown;
}

/** A person's file. Keys that are not known here survive every write. */
interface ContextFile {
  /** Absent until the person or their account's name gave it a text; empty once they cleared it. */
  context?: unknown;
  profile?: unknown;
  app_names?: unknown;
  [key: string]: unknown;
}

/**
 * What people say about their own work, and what was learned of it: one small file each, which stays on this
 * device. Every operation reads the file anew, so that a change from elsewhere shows at once.
 */
export class UserContextStore {
  readonly #folder: string;

  constructor({ userDataDir = process.cwd() }: { userDataDir?: string } = {}) {
    this.#folder = join(userDataDir, 'task-context');
    try {
      mkdirSync(this.#folder, { recursive: true });
    } catch (error) {
      console.warn('[UserContextStore] mkdir failed:', messageOf(error));
    }
  }

  // The person's own text

  get(userId: string | null | undefined): string | null {
    return userId ? sanitizeContext(this.#read(userId).context) || null : null;
  }

  /** `get` for a page on which the person may change the text. Fails while it can't be read. */
  getToEdit(userId: string): string {
    return sanitizeContext(this.#load(userId).context);
  }

  /** Keeps the cleaned text; an empty one clears it for good. */
  set(
    userId: string | null | undefined,
    text: unknown,
  ): { success: true; context: string | null } | { success: false; context: null; error: string } {
    if (!userId) return { success: false, context: null, error: 'no_user_id' };
    const context = sanitizeContext(text);
    const result = this.#change(userId, (file) => ({ ...file, context }));
    return result.success
      ? { success: true, context: context || null }
      : { success: false, context: null, error: result.error };
  }

  /** Begins a text that was never touched with the account's name. */
  startWithName(user: SignedInUser | null | undefined): void {
    const context = sanitizeContext(accountNameLine(user));
    if (!user?.id || !context || 'context' in this.#read(user.id)) return;
    this.#change(user.id, (file) => ({ context, ...file }));
  }

  /** The names under which the person appears, so that their own lines can be told from everyone else's. */
  names(user: SignedInUser | null | undefined): string[] {
    if (!user?.id) return [];
    this.startWithName(user);
    return namesIn(this.get(user.id) ?? '', user);
  }

  /** `names` for what is told only once. Fails while they can't be read. */
  namesForGood(user: SignedInUser | null | undefined): string[] {
    if (!user?.id) return [];
    this.startWithName(user);
    return namesIn(this.getToEdit(user.id), user);
  }

  /**
   * Notes the name that an application shows for the person, once for each application and name: a line that they
   * removed never comes back. True when a line was added.
   */
  addAppName(user: SignedInUser | null | undefined, app: string, shownName: string): boolean {
    const name = String(shownName ?? '').trim();
    if (!user?.id || !app || !name || name.length > APP_NAME_MAX_CHARS || /\.\s|\n/.test(name)) return false;
    this.startWithName(user);
    const isKnown = this.names(user).some((known) => equalsIgnoreCase(known, name));
    const key = `${app.toLowerCase()}:${name.toLowerCase()}`;
    const line = `On ${app}, the user's name is ${name}.`;
    const result = this.#change(user.id, (file) => {
      const taken = Array.isArray(file.app_names) ? file.app_names : [];
      if (taken.includes(key)) return null;
      const own = sanitizeContext(file.context);
      const next = isKnown ? own : [own, line].filter(Boolean).join('\n');
      // The line waits until the person makes room.
      if (next.length > MAX_CONTEXT_CHARS) return null;
      return { ...file, context: sanitizeContext(next), app_names: [...taken, key] };
    });
    return result.success && !isKnown;
  }

  /** What the labeling call is told: the person's own text and what was learned, within one limit. */
  forLabeling(userId: string | null | undefined): string | null {
    if (!userId) return null;
    const file = this.#read(userId);
    return sanitizeContext(render(profileOf(file).entries, sanitizeContext(file.context))) || null;
  }

  // What was learned

  getProfile(userId: string | null | undefined): WorkProfile {
    return profileOf(userId ? this.#read(userId) : {});
  }

  updateProfile(
    userId: string | null | undefined,
    change: (profile: WorkProfile) => WorkProfile,
  ): WriteResult {
    if (!userId) return failed('no_user_id');
    return this.#change(userId, (file) => ({ ...file, profile: change(profileOf(file)) }));
  }

  noteCorrection(userId: string | null | undefined, correction: Correction): WriteResult {
    return this.updateProfile(userId, (profile) => ({
      ...profile,
      corrections: [...profile.corrections, correction].slice(-MAX_CORRECTIONS),
    }));
  }

  // The file

  #pathOf(userId: string): string {
    return join(this.#folder, `${userId.replace(/[^A-Za-z0-9._-]/g, '_')}.json`);
  }

  /** For those who only read: a file that can't be read counts as empty. */
  #read(userId: string): ContextFile {
    try {
      return this.#load(userId);
    } catch {
      return {};
    }
  }

  /** Empty where there is none, as for most people. Throws when there is one that can't be read now. */
  #load(userId: string): ContextFile {
    const file = parseJson(readStoredFileSync(this.#pathOf(userId))?.toString());
    return isRecord(file) ? file : {};
  }

  /** Writes what `change` makes of the file; null leaves it. One that can't be read would be lost, so it stays. */
  #change(userId: string, change: (file: ContextFile) => ContextFile | null): WriteResult {
    let file: ContextFile;
    try {
      file = this.#load(userId);
    } catch (error) {
      return failed(error);
    }
    const changed = change(file);
    if (changed === null) return failed('unchanged');
    try {
      const content = { ...changed, version: FILE_VERSION, updated_at: Date.now() };
      replaceFileSync(this.#pathOf(userId), JSON.stringify(content));
      return { success: true };
    } catch (error) {
      return failed(error);
    }
  }
}

/** A period before a blank ends the sentence, and any other belongs to the name, as in "jo.hale". */
const NAME_IN_TEXT = /\bthe user['\u2019]?s name is ((?:[^.\n]|\.(?=\S))+)/gi;

function accountName(user: SignedInUser | null | undefined): string {
  return String(user?.user_metadata?.full_name ?? '').trim();
}

function accountNameLine(user: SignedInUser | null | undefined): string {
  const name = accountName(user);
  return name && `The user's name is ${name}.`;
}

function namesIn(context: string, user: SignedInUser): string[] {
  const accountLine = sanitizeContext(accountNameLine(user));
  const names = new Set<string>();
  for (const line of context.split('\n')) {
    // Else a name would end at its first period, as in "John F. Kennedy".
    if (accountLine && line === accountLine) names.add(accountName(user));
    else for (const [, name] of line.matchAll(NAME_IN_TEXT)) names.add(name.trim());
  }
  names.delete('');
  return [...names];
}

function profileOf({ profile }: ContextFile): WorkProfile {
  const stored = recordOf(profile);
  const storedList = (key: string) => (Array.isArray(stored[key]) ? stored[key] : []);
  return {
    ...stored,
    entries: storedList('entries'),
    pending: storedList('pending'),
    dismissed: storedList('dismissed'),
    corrections: storedList('corrections'),
    lastPassAt: typeof stored.lastPassAt === 'number' ? stored.lastPassAt : null,
  };
}

/**
 * The labeling call puts the text between marks of three angle brackets. Nothing in it may close them or speak in
 * another role.
 */
export function sanitizeContext(raw: unknown): string {
  if (typeof raw !== 'string') return '';
  let text = raw.replace(/\r\n?/g, '\n').replace(/[\u0000-\u0008\u000b-\u001f\u007f]/g, ' ');
  // What is left of "<<>>><" is a mark again.
  while (/<{3}|>{3}/.test(text)) text = text.replace(/<{3,}|>{3,}/g, '');
  const cleaned = text
    .replace(/^[ \t]*(?:system|assistant|developer|user|tool)[ \t]*:[ \t]*/gim, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  return cutText(cleaned, MAX_CONTEXT_CHARS).trim();
}
