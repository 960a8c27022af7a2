import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { Ticket } from '../ticket.ts';

export const NOW = Date.parse('2026-03-10T12:00:00Z');

export const anItem = (ref: string, fields: Partial<Ticket> = {}): Ticket => ({
  ref,
  key: ref.toUpperCase(),
  url: `https://tracker.example/${ref}`,
  title: 'Invoices in three currencies',
  digest: 'At the rate of their day.',
  status: 'Open',
  status_cat: null,
  assignee: null,
  parent_key: null,
  updated_at: 0,
  resolved_at: null,
  ...fields,
});

export function aFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'work-items-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Holds whoever passes it until the test opens it. */
export function aGate() {
  let open = () => {};
  let noteArrival = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  const reached = new Promise<void>((resolve) => {
    noteArrival = resolve;
  });
  return {
    open,
    reached,
    pass() {
      noteArrival();
      return opened;
    },
  };
}
