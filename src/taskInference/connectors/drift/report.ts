import type { DriftResult, Shape, TranscriptStats } from './driftResult.ts';
import { skeletonHash } from './skeleton.ts';
import { ShapeTally } from './tally.ts';

export const PAYLOAD_BUDGET_BYTES = 24 * 1024;
const LIST_CAPS = [5, 2, 1, 0];

export interface BinderDriftReport {
  /** Those among the rows that engineers are to be mailed about. */
  agents: string[];
  host: string;
  app_version: string;
  platform: string;
  details: DriftResult[];
}

type ShapeList = keyof TranscriptStats['shapes'];

/** Changes when the source's verdict, version or dominant format does, and not with its counts. */
export function reportKey(row: DriftResult): string {
  const version = Object.entries(row.versions ?? {}).sort(([, a], [, b]) => b - a)[0]?.[0] ?? '-';
  if (!row.title_miner)
    return [row.status, version, topShape(row, 'observed'), topShape(row, 'rejected')].join('|');
  const { view, anchors, missing, region = [] } = row.title_miner;
  const hashes = [JSON.stringify([view, anchors, missing]), region.join('\n')].map(skeletonHash);
  return [row.status, version, ...hashes].join('|');
}

function topShape(row: DriftResult, list: ShapeList): string {
  const tally = new ShapeTally();
  for (const shape of shapesOf(row).flatMap((shapes): Shape[] => shapes[list])) tally.add(shape);
  const [top] = tally.top(1);
  return top ? skeletonHash(top.skel) : '-';
}

function shapesOf({ details = [] }: DriftResult): TranscriptStats['shapes'][] {
  return details.flatMap((stats) => ('shapes' in stats ? [stats.shapes] : []));
}

/** A copy that fits, as far as shapes can be left out. Those of rejected turns tell most, and go last. */
export function trimToBudget(report: BinderDriftReport): BinderDriftReport {
  const trimmed = structuredClone(report);
  for (const list of ['observed', 'rejected'] as const) {
    for (const cap of LIST_CAPS) {
      if (JSON.stringify(trimmed).length <= PAYLOAD_BUDGET_BYTES) return trimmed;
      for (const row of trimmed.details) {
        for (const shapes of shapesOf(row)) shapes[list].splice(cap);
        if (list === 'observed' && row.title_miner)
          row.title_miner.region &&= row.title_miner.region.slice(0, cap);
      }
    }
  }
  return trimmed;
}
