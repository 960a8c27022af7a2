/** What the person can do with their profile. No action waits between reading and writing, so none undoes another. */
import { failed, type Outcome } from '@workmosaic/shared';
import type { ProfileView } from '../bridge/channels/finishedDays.ts';
import { checkFit } from './checkFit.ts';
import {
  applyOp,
  changeFingerprint,
  entriesByIds,
  fingerprint,
  liveEntries,
  type Profile,
  type ProfileStore,
  readProfile,
  type Suggestion,
} from './profile.ts';
import { questionFor } from './questionFor.ts';

/** Only an accepted suggestion can be undone, and only until the next change. */
function save(store: ProfileStore, userId: string, changes: Partial<Profile>): Outcome {
  const { success, error } = store.updateProfile(userId, (profile) => ({
    ...profile,
    undo: null,
    ...changes,
  }));
  return success ? { success } : failed(error);
}

const withDismissed = ({ dismissed }: Profile, print: string) => [...new Set([...dismissed, print])];

export function profileView(store: ProfileStore, userId: string): ProfileView {
  const { entries, pending, undo } = readProfile(store, userId);
  return {
    entries: liveEntries(entries).map(({ id, kind, name, text }) => ({ id, kind, name, text })),
    pending: pending.map((each) => ({ ...each, question: each.question || questionFor(each, entries) })),
    canUndo: Boolean(undo),
  };
}

export function answerSuggestion(
  store: ProfileStore,
  userId: string,
  { id, yes, today }: { id: string; yes: boolean; today: string },
): Outcome<{ applied: boolean }> {
  const profile = readProfile(store, userId);
  const { entries, dismissed } = profile;
  const suggestion = profile.pending.find((each) => each.id === id);
  if (!suggestion) return failed('not_found');
  // The question about retiring an entry is "Still working on …?", so there a No applies the suggestion.
  const applied = suggestion.op === 'retire' ? !yes : yes;
  const operation = { ...suggestion, lastSeen: suggestion.evidence?.lastSeen ?? suggestion.lastSeen };
  const misfit =
    applied && checkFit(operation, entries, { ownText: store.get(userId) ?? '', dismissed, today });
  if (misfit) return failed(misfit);
  const changes = applied
    ? { entries: applyOp(entries, operation, { today }), undo: { entries, suggestion } }
    : changesWhenDeclined(profile, suggestion, today);
  const saved = save(store, userId, {
    ...changes,
    pending: profile.pending.filter((each) => each.id !== id),
  });
  return saved.success ? { success: true, applied } : saved;
}

function changesWhenDeclined(profile: Profile, suggestion: Suggestion, today: string): Partial<Profile> {
  const { op, kind, name, ids } = suggestion;
  if (op === 'retire') {
    return {
      entries: profile.entries.map((entry) => (ids.includes(entry.id) ? { ...entry, keptAt: today } : entry)),
    };
  }
  return {
    dismissed: withDismissed(profile, op === 'add' ? fingerprint(kind, name) : changeFingerprint(suggestion)),
  };
}

export function undoLast(store: ProfileStore, userId: string): Outcome {
  const { undo, pending } = readProfile(store, userId);
  if (!undo) return failed('nothing_to_undo');
  const { entries, suggestion } = undo;
  return save(store, userId, {
    entries,
    pending: [suggestion, ...pending.filter(({ id }) => id !== suggestion.id)],
  });
}

export function editEntry(
  store: ProfileStore,
  userId: string,
  { entryId, text, today }: { entryId: string; text: string; today: string },
): Outcome {
  const { entries } = readProfile(store, userId);
  if (!liveEntries(entries).some(({ id }) => id === entryId)) return failed('not_found');
  const operation = { op: 'edit', ids: [entryId], text };
  // The person may write what they once declined as a suggestion.
  const misfit = checkFit(operation, entries, { ownText: store.get(userId) ?? '', dismissed: [], today });
  return misfit ? failed(misfit) : save(store, userId, { entries: applyOp(entries, operation, { today }) });
}

export function removeEntry(
  store: ProfileStore,
  userId: string,
  { entryId, today }: { entryId: string; today: string },
): Outcome {
  const profile = readProfile(store, userId);
  const [entry] = entriesByIds(liveEntries(profile.entries), [entryId]);
  if (!entry) return failed('not_found');
  return save(store, userId, {
    entries: applyOp(profile.entries, { op: 'retire', ids: [entryId] }, { today }),
    dismissed: withDismissed(profile, fingerprint(entry.kind, entry.name)),
    pending: profile.pending.filter(({ ids }) => !ids.includes(entryId)),
  });
}
