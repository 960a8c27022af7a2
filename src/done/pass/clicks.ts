import { groupBy, oneLine } from '@workmosaic/shared';
import { type DeltaRow, hostOf } from '../../taskInference/index.ts';
import { type ClickItem, clip, type LineItem } from './items.ts';
import type { Placing } from './placing.ts';

/** A line of the person's this soon after a Send is what was sent. */
const SEND_ECHO_MS = 10_000;
/** Without such a line, page text this soon after it is. */
const SENT_RENDER_MS = 4000;
const ANNOUNCEMENT_CLIP = 200;
const SHOWN_CLIP = 300;
const MAX_SHOWN = 3;

/** The name may go on with the key that does the same. */
const SEND = /^send(?:$|\s*[(\u202A])/i;
const COMMITS =
  /^(?:send|approve|accept|book|submit|confirm|save|post|publish|schedule|invite|reply|create|share|pay|order|apply|feature|add|delete)\b/i;

export const commits = ({ control }: ClickItem): boolean => COMMITS.test(control);

/** The clicks on named controls that show a sign of having done something. */
export function clickItems(
  rows: readonly DeltaRow[],
  lines: readonly LineItem[],
  placing: Placing,
): ClickItem[] {
  const withText = rows.filter(({ text }) => typeof text === 'string' && text !== '');
  const confirmations = groupBy(
    withText.filter(({ kind }) => kind === 'confirm'),
    (row) => `${row.click_ts} ${row.surface_identity}`,
  );
  const pageTextsNear = byMoment(
    withText.filter(({ kind, read, author }) => kind === 'delta' && read === 'web' && !author),
  );
  const ownLines = groupBy(
    lines.filter(({ you }) => you),
    ({ surface }) => surface,
  );
  const isEchoed = ({ ts, surface_identity }: DeltaRow) =>
    ownLines.get(surface_identity)?.some(({ t }) => t >= ts && t - ts <= SEND_ECHO_MS);

  return rows.flatMap((row): ClickItem[] => {
    const control = row.kind === 'click' && typeof row.target === 'string' ? oneLine(row.target) : '';
    if (control === '') return [];
    const announced = confirmations.get(`${row.ts} ${row.surface_identity}`) ?? [];
    const said = [...new Set(announced.map((each) => shortTextOf(each, ANNOUNCEMENT_CLIP)))];
    const isSend = SEND.test(control);
    if (said.length === 0 && !isSend) return [];
    const showed = isSend && !isEchoed(row) ? shownAfter(row, pageTextsNear(row)) : [];
    return [{ type: 'click', ...placing.place(row), control, said, showed }];
  });
}

/** Finds the few texts that a click can have brought up, in their order: a day has thousands of both. */
function byMoment(texts: readonly DeltaRow[]): (click: DeltaRow) => DeltaRow[] {
  const momentOf = ({ ts }: DeltaRow) => Math.floor(ts / SENT_RENDER_MS);
  const moments = groupBy(
    texts.flatMap((row) => [0, 1].map((back) => ({ row, moment: momentOf(row) - back }))),
    ({ moment }) => moment,
  );
  return (click) => moments.get(momentOf(click))?.map(({ row }) => row) ?? [];
}

function shortTextOf({ text = '' }: DeltaRow, cap: number): string {
  return clip(oneLine(text), cap);
}

function shownAfter(click: DeltaRow, pageTexts: readonly DeltaRow[]): string[] {
  const host = hostOf(click.surface_identity);
  const shown: string[] = [];
  for (const row of pageTexts) {
    if (row.ts <= click.ts || row.ts - click.ts > SENT_RENDER_MS) continue;
    if (hostOf(row.surface_identity) !== host) continue;
    const text = shortTextOf(row, SHOWN_CLIP);
    if (text && !shown.some((taken) => taken.includes(text) || text.includes(taken))) shown.push(text);
  }
  return shown.slice(0, MAX_SHOWN);
}
