import { groupBy, oneLine } from '@workmosaic/shared';
import { type DeltaRow, hostOf } from '../../taskInference/index.ts';
import { type ClickItem, clip, type LineItem } from './items.ts';
import type { VisitIndex } from './visitIndex.ts';

/** A line that the person typed is taken for the sent message if it was recorded this soon after a click on Send. */
const SEND_ECHO_MS = 10_000;
/** Without a typed line, text that the page showed this soon after the click is taken for the message. */
const SENT_RENDER_MS = 4000;
const ANNOUNCEMENT_CLIP = 200;
const SHOWN_CLIP = 300;
const MAX_SHOWN = 3;

/** The button's name may end with its keyboard shortcut, as in "Send (⌘↩)". */
const SEND = /^send(?:$|\s*[(\u202A])/i;
const COMMITS =
  /^(?:send|approve|accept|book|submit|confirm|save|post|publish|schedule|invite|reply|create|share|pay|order|apply|feature|add|delete)\b/i;

/** Whether the name of the control says that a click on it finishes something. */
export const isCommittingClick = ({ control }: ClickItem): boolean => COMMITS.test(control);

/** The clicks on named controls after which the page announced something, and all clicks on Send. */
export function clickItems(
  rows: readonly DeltaRow[],
  lines: readonly LineItem[],
  visits: VisitIndex,
): ClickItem[] {
  const withText = rows.filter(({ text }) => typeof text === 'string' && text !== '');
  // What is finished is often announced on the next page of the site.
  const confirmations = groupBy(
    withText.filter(({ kind }) => kind === 'confirm'),
    (row) => `${row.click_ts} ${hostOf(row.surface_identity)}`,
  );
  const pageTextsNear = textsNearClick(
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
    const announced = confirmations.get(`${row.ts} ${hostOf(row.surface_identity)}`) ?? [];
    const said = [...new Set(announced.map((each) => shortTextOf(each, ANNOUNCEMENT_CLIP)))];
    const isSend = SEND.test(control);
    if (said.length === 0 && !isSend) return [];
    const showed = isSend && !isEchoed(row) ? shownAfter(row, pageTextsNear(row)) : [];
    return [{ type: 'click', ...visits.locate(row), control, said, showed }];
  });
}

/**
 * Groups the texts by time, so that each click is compared only with the few that it can have brought up. A day has
 * thousands of texts and clicks.
 */
function textsNearClick(texts: readonly DeltaRow[]): (click: DeltaRow) => DeltaRow[] {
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
