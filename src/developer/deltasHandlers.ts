import { existsSync } from 'node:fs';
import { stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf, type Settings } from '@workmosaic/shared';
import type { AnswerOf } from '../bridge/channels.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { AppWindow, ChannelRegistry, Platform } from '../platform/platform.ts';
import { type Account, signedInUser } from '../stats/index.ts';
import { formatDayInTz, resolveTimezone } from '../utils/dayInTz.ts';
import { tailEventBatches } from '../utils/jsonlTail.ts';
import type { Slots } from '../utils/slots.ts';
import { buildZip, type ZipEntry } from './zip.ts';

/** The typed lines, and the spans that they are joined to. */
const LEDGERS = ['task-deltas.jsonl', 'task-spans.jsonl'];

export interface DeltasDeps {
  platform: Pick<Platform, 'app' | 'dialogs' | 'shell'>;
  now(): number;
  getMainWindow(): AppWindow | null;
  services: Slots<{
    authManager: Pick<Account, 'getSession'>;
    settingsManager: { getSettings(): Partial<Settings> };
  }>;
}

export function registerDeltasHandlers(registry: ChannelRegistry, deps: DeltasDeps) {
  return registerHandlers(registry, {
    'deltas:export': () =>
      exportLedgers(deps).catch((error) => {
        console.error('[Deltas] export failed:', error);
        return { success: false as const, error: messageOf(error) };
      }),
  });
}

/** Writes the person's ledgers into a zip file, at a place that the person chooses. */
async function exportLedgers(deps: DeltasDeps): Promise<AnswerOf<'deltas:export'>> {
  const { app, dialogs, shell } = deps.platform;
  const userId = signedInUser(deps.services.authManager)?.id;
  const entries: ZipEntry[] = [];
  for (const name of LEDGERS) {
    const file = join(app.paths.userData, 'logs', name);
    if (!userId || !existsSync(file)) continue;
    entries.push({ name, data: await linesOf(userId, file), mtime: (await stat(file)).mtimeMs });
  }
  if (entries.length === 0) return { success: false, error: 'no_ledgers' };
  const today = formatDayInTz(
    new Date(deps.now()),
    resolveTimezone(deps.services.settingsManager?.getSettings()),
  );
  const path = await dialogs.chooseSavePath({
    title: 'Export experiment data',
    defaultPath: join(app.paths.downloads, `workmosaic-deltas-${today}.zip`),
    filters: [{ name: 'Zip archive', extensions: ['zip'] }],
    parent: deps.getMainWindow() ?? undefined,
  });
  if (!path) return { success: false, canceled: true };
  await writeFile(path, await buildZip(entries), { mode: 0o600 });
  shell.revealFile(path);
  return { success: true, path, files: entries.map(({ name }) => name) };
}

/** The ledger's lines of one person. The file holds what everybody at this computer has read and typed. */
async function linesOf(userId: string, file: string): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for await (const { events } of tailEventBatches(file, { capBytes: Number.POSITIVE_INFINITY })) {
    const own = events.filter((record) => record?.user_id === userId);
    pieces.push(Buffer.from(own.map((record) => `${JSON.stringify(record)}\n`).join('')));
  }
  return Buffer.concat(pieces);
}
