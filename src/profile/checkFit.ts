import { KINDS, MAX_CONTEXT_CHARS, type ProfileEntry, render } from '../stats/index.ts';
import {
  applyOp,
  changeFingerprint,
  entriesByIds,
  fingerprint,
  liveEntries,
  type Operation,
} from './profile.ts';
import { cleaned, mentions, normalizeName, similarity } from './profileText.ts';

/** The most live entries of each kind. When it is reached, a new one needs a merge or a removal first. */
const CAPS: Record<ProfileEntry['kind'], number> = { workstream: 6, person: 8, term: 8 };
const BUDGET_CHARS = MAX_CONTEXT_CHARS;
const NAME_MAX = 60;
const TEXT_MAX = 180;
const NEAR_DUP = 0.6;

export interface FitContext {
  /** What the person wrote about their work. */
  ownText: string;
  /** Fingerprints of the suggestions that the person declined. */
  dismissed: readonly string[];
  today: string;
}

/** Why an operation doesn't fit the profile, or null. Checked again at the person's Yes, as the profile may change. */
export function checkFit(
  operation: Operation,
  entries: readonly ProfileEntry[],
  context: FitContext,
): string | null {
  const live = liveEntries(entries);
  if (operation.op === 'retire') return soleEntryOf(operation, live) ? null : 'unknown_entry';
  const text = cleaned(operation.text);
  if (text === '' || text.length > TEXT_MAX) return 'text_length';
  const misfit = misfitOf({ ...operation, text }, live, context);
  if (misfit) return misfit;
  return render(applyOp(entries, operation, context), context.ownText).length > BUDGET_CHARS
    ? 'over_budget'
    : null;
}

type OperationWithText = Operation & { text: string };

/** The entry of an operation that must have exactly one. */
function soleEntryOf({ ids }: Operation, live: readonly ProfileEntry[]): ProfileEntry | undefined {
  return ids.length === 1 ? entriesByIds(live, ids)[0] : undefined;
}

function misfitOf(
  operation: OperationWithText,
  live: readonly ProfileEntry[],
  context: FitContext,
): string | null {
  if (operation.op === 'add') return addMisfit(operation, live, context);
  if (operation.op !== 'edit' && operation.op !== 'merge') return 'bad_op';
  const misfit = operation.op === 'edit' ? editMisfit(operation, live) : mergeMisfit(operation, live);
  return misfit ?? (context.dismissed.includes(changeFingerprint(operation)) ? 'dismissed' : null);
}

function editMisfit(operation: OperationWithText, live: readonly ProfileEntry[]): string | null {
  const entry = soleEntryOf(operation, live);
  if (!entry) return 'unknown_entry';
  return cleaned(entry.text) === operation.text ? 'no_change' : null;
}

function mergeMisfit({ ids }: OperationWithText, live: readonly ProfileEntry[]): string | null {
  const merged = entriesByIds(live, [...new Set(ids)]);
  if (merged.length < 2 || merged.length !== ids.length) return 'unknown_entry';
  return merged.every(({ kind }) => kind === merged[0].kind) ? null : 'mixed_kinds';
}

function addMisfit(
  operation: OperationWithText,
  live: readonly ProfileEntry[],
  { ownText, dismissed }: FitContext,
) {
  const kind = KINDS.find((each) => each === operation.kind);
  const name = cleaned(operation.name);
  if (!kind) return 'bad_kind';
  if (name === '' || name.length > NAME_MAX) return 'name_length';
  if (dismissed.includes(fingerprint(kind, name))) return 'dismissed';
  if (mentions(ownText, name)) return 'covered';
  const ofKind = live.filter((entry) => entry.kind === kind);
  if (ofKind.some((entry) => normalizeName(entry.name) === normalizeName(name))) return 'duplicate';
  const known = [...live.map(({ text }) => text), ...ownText.split('\n')];
  if (known.some((text) => similarity(operation.text, text) >= NEAR_DUP)) return 'near_duplicate';
  return ofKind.length >= CAPS[kind] ? 'kind_full' : null;
}
