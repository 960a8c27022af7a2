import type { DayRange, Outcome } from '@workmosaic/shared';

/** Where and when something was seen to happen. */
export interface EvidenceItem {
  /** "HH:MM", local. */
  time?: string;
  /** The time is after the midnight that ended the entry's day. */
  next_day?: boolean;
  kind?: string;
  surface_type?: 'web' | 'app' | null;
  surface_identity?: string | null;
  surface_title?: string | null;
  app?: string | null;
  /** For a git push: the repository's display path, and the address of the commit's page. */
  repo?: string | null;
  url?: string | null;
}

/** One thing that got finished or moved forward, as the device keeps it. */
export interface DoneEntry {
  /** Set in answers about several days. */
  local_date?: string;
  session_id: string | null;
  /** A label in brackets names no thread but collects what belongs to none. */
  thread_label: string;
  /** "done", or "progress" for work that goes on. */
  kind: string;
  title: string;
  evidence: EvidenceItem[];
}

export interface ProfileEntry {
  id: string;
  kind: string;
  name: string;
  text: string;
}

/** A change of the learned profile that waits for the person's word. */
export interface ProfileQuestion {
  id: string;
  op: 'add' | 'edit' | 'merge' | 'retire';
  kind: string | null;
  question: string;
  evidence?: { hours: number; days: number; where?: string[]; lastSeen?: string | null } | null;
  lastSeen?: string | null;
}

export interface ProfileView {
  entries: ProfileEntry[];
  pending: ProfileQuestion[];
  canUndo: boolean;
}

type NotRun = { ran: false; reason: 'unavailable' | 'busy' | 'too_little_data' | 'error' };

/** `pending`: those of the days with work whose list has yet to be made. Without it, no entries don't mean no work. */
export interface DoneDays {
  entries: DoneEntry[];
  pending: string[];
}

/** Requests about what got done, the learned profile, edits of stretches and the export. */
export interface FinishedDaysChannels {
  'done:getDayEntries': (localDate: string) => DoneDays;
  'done:getRangeEntries': (range: DayRange) => DoneDays;
  'profile:get': () => ProfileView;
  'profile:answer': (answer: { id: string; yes: boolean }) => Outcome<{ applied: boolean }>;
  'profile:undo': () => Outcome;
  'profile:edit': (edit: { entryId: string; text: string }) => Outcome;
  'profile:remove': (entry: { entryId: string }) => Outcome;
  'profile:runNow': () => { ran: true; suggested: number } | NotRun;
  /** `days` are those whose groups were written. */
  'edits:runNow': () => { ran: true; passes: number; days: string[] } | NotRun;
  'taskExport:range': (
    request: DayRange & { mode: 'copy' | 'save' },
  ) =>
    | Outcome<{ blocks: number; mode?: 'copy' | 'save'; path?: string }>
    | { success: false; canceled: true; error?: undefined };
}
