import { cutText, LONGEST_TITLE } from '@workmosaic/shared';
import type { Engine, NativeEntry, NativeFocus } from './engine.ts';

const NATIVE_PREFIX = 'app:';

export function entryIdForApp(appName: string): string {
  return NATIVE_PREFIX + appName;
}

export function appOfEntryId(entryId: string): string {
  return entryId.slice(NATIVE_PREFIX.length);
}

/**
 * Notes that an application came to the front. What the event doesn't tell stays as it was. Only an old title is
 * dropped where the window can be asked for its title: it may show something else by now.
 */
export function seedNativeEntry(engine: Engine, { appName, title, processId }: NativeFocus): void {
  const entryId = entryIdForApp(appName);
  const known = engine.currentEntries.get(entryId);
  const entry: NativeEntry = {
    app: appName,
    native_title:
      cutText(title ?? '', LONGEST_TITLE) ||
      (engine.getCurrentWindowTitle ? null : known?.native_title) ||
      null,
    process_id: typeof processId === 'number' ? processId : (known?.process_id ?? null),
    focused_at: engine.now(),
  };
  engine.currentEntries.set(entryId, entry);
}

/** For a focus that is reported again later: its window may show something else by then. */
export function withoutTitle({ title: _, ...focus }: NativeFocus): NativeFocus {
  return focus;
}

/** Forgets what was known of every application but the one in front, whose credit goes on. */
export function forgetNativeEntries(engine: Engine): void {
  engine.currentEntries.clear();
  const focused = engine.nativeActiveTracker.focusedNativeEntry;
  const focus = engine.lastNativeFocus;
  if (focused !== null && focus && entryIdForApp(focus.appName) === focused) seedNativeEntry(engine, focus);
}
