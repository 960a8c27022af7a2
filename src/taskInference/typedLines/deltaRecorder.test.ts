import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { authorOf } from '../appText/extractResult.ts';
import { scrub } from '../textScrub.ts';
import { DeltaRecorder } from './deltaRecorder.ts';
import type { DeltaRow, ReadCause } from './deltaRow.ts';

const CHAT = { user_id: 'ada', surface_identity: 'app:Claude', app: 'Claude' };
const PAGE = { user_id: 'ada', surface_identity: 'https://example.com/', app: 'Arc', tab_id: 7 };

function aRecorder() {
  const userDataDir = mkdtempSync(join(tmpdir(), 'typed-lines-'));
  const rows: DeltaRow[] = [];
  const recorder = new DeltaRecorder({
    userDataDir,
    now: () => 1000,
    localDate: () => '2026-03-10',
    clean: scrub,
    onRow: (row) => rows.push(row),
  });
  onTestFinished(async () => {
    await recorder.flush();
    rmSync(userDataDir, { recursive: true });
  });
  /** Lines are parted by commas, and "3=" numbers one. Answers the new rows, a snapshot in brackets. */
  function read(view: string, identity = 'app:Claude#convo:A', why: ReadCause = 'poll') {
    const lines = view.split(',').map((line) => {
      const [, seq, text] = /^(?:(\d+)=)?(.*)$/.exec(line)!;
      return { text, author: authorOf(text), seq: seq ? Number(seq) : undefined };
    });
    void recorder.recordNativeRead(CHAT, 'claude', lines, identity, why);
    const shown = rows
      .splice(0)
      .map(({ kind, text }) => (kind === 'snapshot' ? `[${text!.replaceAll('\n', ',')}]` : text));
    return shown.join(',');
  }
  return { recorder, rows, read };
}

const LONG = 'so '.repeat(700);
const OPENING = 'an opening of forty characters and some more ';

it.each([
  ['nothing changed', ['A,B', 'A,B'], ''],
  ['lines came', ['A,B', 'B,C,D'], 'C,D'],
  ['it scrolled back', ['C,D', 'A,B,C,D'], ''],
  ['a short message repeats', ['H,K,B,K', 'H,K,B,K,X,K'], 'X,K'],
  ['the last line grew', ['A,B,C,D', 'A,B,C,D2,E'], 'D2,E'],
  ['it grew beyond what is kept', [`A,B,C,${LONG}`, `A,B,C,${LONG}more,E`], 'E'],
  ['too few lines hold still', ['A,B', 'A,B2'], '[A,B2]'],
  ['a long reply pushed the rest out', ['1=A,2=B', '3=C,4=D'], 'C,D'],
  ['the newest message grew', ['1=A,2=B', '2=B2,3=C'], 'B2,C'],
  ['the newest message was edited', [`1=${OPENING}x`, `1=${OPENING}y`], `${OPENING}y`],
  ['it scrolled back and forth', ['7=G,8=H', '3=C,4=D', '7=G,8=H'], ''],
  ['the messages were renumbered', ['7=G,8=H', '1=G,2=H,3=I'], 'I'],
  ['the numbers are out of order', ['1=A', '7=A,9=B,8=C'], 'B,C'],
  ['the numbers hold other messages', ['1=A,2=B', '1=X,2=Y'], '[X,Y]'],
])('writes what is new when %s', (_, views, written) => {
  const { read } = aRecorder();
  expect(views.map((view) => read(view)).at(-1)).toBe(written);
});

it('knows the sent line in a view that it has never seen', () => {
  const { read } = aRecorder();
  expect(read('A,You: hi', 'one', 'sent')).toBe('[A],You: hi');
  expect(read('B,prose', 'two', 'sent')).toBe('[B,prose]');
});

it('remembers the last 64 views, and follows a conversation that gets its title', () => {
  const { read } = aRecorder();
  read('A', 'app:Claude');
  expect(read('A,B', 'first')).toBe('B');
  read('X', 'other');
  expect(read('A,B,C', 'first')).toBe('C');
  for (let view = 0; view < 63; view++) read('X', `view ${view}`);
  expect(read('A,B,C', 'first')).toBe('[A,B,C]');
});

it('hides a value whose name came with the line before', () => {
  const { recorder, rows, read } = aRecorder();
  read('AI: Which password:');
  expect(read('AI: Which password:,You: quokka')).toBe('You: ‹redacted›');
  for (const text of ['Which password:', 'quokka']) void recorder.recordWebDelta(PAGE, { text });
  expect(rows.map(({ text }) => text)).toEqual(['Which password:', '‹redacted›']);
});

it('takes only so many rows of a surface in a minute', () => {
  const { recorder, rows } = aRecorder();
  for (const ts of [...Array(45).fill(0), 60_000]) {
    void recorder.recordWebDelta(PAGE, { ts, text: 'line' });
    void recorder.recordClick(PAGE, { ts });
  }
  expect(['delta', 'click'].map((kind) => rows.filter((row) => row.kind === kind).length)).toEqual([41, 21]);
});

it('writes compact lines in a fixed order, cleaned of secrets', async () => {
  const { recorder, read } = aRecorder();
  read('4=token=quokka,5=You: hi', 'app:Claude#convo:A', 'sent');
  await recorder.recordWebDelta(PAGE, { text: { not: 'a text' } });
  await recorder.recordClick(PAGE, { ts: 5, target: 'token=quokka', role: 'button' });
  await recorder.recordConfirm(PAGE, { ts: 'soon', text: 'Saved', click_ts: 5 });
  const native =
    '{"ts":1000,"local_date":"2026-03-10","user_id":"ada","surface_identity":"app:Claude","surface_type":"app","app":"Claude","tab_id":null,"read":"ax","read_identity":"app:Claude#convo:A","why":"sent"';
  const web =
    '"local_date":"2026-03-10","user_id":"ada","surface_identity":"https://example.com/","surface_type":"web","app":"Arc","tab_id":7,"read":"web"';
  expect(readFileSync(recorder.filePath, 'utf8').split('\n')).toEqual([
    `${native},"kind":"snapshot","author":null,"text":"‹redacted›","seq_span":[4,4]}`,
    `${native},"kind":"delta","author":"You:","text":"You: hi","seq":5}`,
    `{"ts":5,${web},"kind":"click","author":"user","target":"‹redacted›","role":"button"}`,
    `{"ts":1000,${web},"kind":"confirm","author":null,"text":"Saved","click_ts":5}`,
    '',
  ]);
});

it.each(['retryWrites', 'flush'] as const)('writes with %s what the disk refused', async (method) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const { recorder, read } = aRecorder();
  // No line can be written into a folder.
  mkdirSync(recorder.filePath, { recursive: true });
  read('Hello');
  await vi.waitUntil(() => warn.mock.calls.length > 0);
  rmSync(recorder.filePath, { recursive: true });
  await recorder[method]();
  expect(readFileSync(recorder.filePath, 'utf8')).toContain('"text":"Hello"');
});
