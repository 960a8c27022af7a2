import { highestBy } from '@workmosaic/shared';
import { type DeltaRow, writersOf } from '../../taskInference/index.ts';
import type { EditItem } from './items.ts';
import type { VisitIndex } from './visitIndex.ts';

/** The notes seen on one surface, each as the set of its lines. The note that is open now comes last. */
type Notes = Set<string>[];

interface Surface {
  notes: Notes;
  /** The line that was the last one, which the person may still be writing. */
  lastLine: string;
  lastItem?: EditItem;
  /** A line was seen growing: the person writes here. */
  isWriting: boolean;
}

/** Whether a row holds lines of a note or page, and no messages. */
export function isEditorRow({ read, author, app }: DeltaRow): boolean {
  return read === 'ax' && !author && ['own', 'shared'].includes(writersOf(app) ?? '');
}

/** The lines that the person added to their notes. Lines that appear because a note was opened don't count. */
export function editItems(rows: readonly DeltaRow[], visits: VisitIndex): EditItem[] {
  const items: EditItem[] = [];
  const surfaces = new Map<string | null, Surface>();
  for (const row of rows.filter(isEditorRow).sort((a, b) => a.ts - b.ts)) {
    const lines = linesOf(row);
    if (lines.length === 0) continue;
    const page = row.read_identity ?? row.surface_identity;
    const surface: Surface = surfaces.get(page) ?? {
      notes: [],
      lastLine: '',
      isWriting: writersOf(row.app) === 'own',
    };
    surfaces.set(page, surface);
    const { lastLine } = surface;
    surface.lastLine = lines[lines.length - 1];
    surface.isWriting ||=
      lastLine !== '' && lines.some((line) => line !== lastLine && line.startsWith(lastLine));
    const fresh = row.kind === 'snapshot' ? openNote(surface.notes, lines) : extendNote(surface.notes, lines);
    if (fresh.length === 0 || !surface.isWriting) continue;
    const { t, span } = visits.locate(row);
    for (const text of fresh) {
      if (surface.lastItem && text.startsWith(surface.lastItem.text)) {
        surface.lastItem.text = text;
      } else {
        surface.lastItem = { type: 'edit', t, span: span ?? visits.latestOfApp(row.app, row.ts), text };
        items.push(surface.lastItem);
      }
    }
  }
  return items;
}

function linesOf({ kind, text }: DeltaRow): string[] {
  if ((kind !== 'delta' && kind !== 'snapshot') || typeof text !== 'string') return [];
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}

/** Takes the lines for a known note if at least half of them are in it, and then returns those that are new to it. */
function openNote(notes: Notes, lines: readonly string[]): string[] {
  const sharedWith = (note: Set<string>) => lines.filter((line) => note.has(line)).length;
  const closest = highestBy(notes, sharedWith);
  notes.push(new Set(lines));
  if (!closest || sharedWith(closest) * 2 < lines.length) return [];
  notes.splice(notes.indexOf(closest), 1);
  return lines.filter((line) => !closest.has(line));
}

function extendNote(notes: Notes, lines: string[]): string[] {
  if (notes.length === 0) notes.push(new Set());
  for (const line of lines) notes.at(-1)?.add(line);
  return lines;
}
