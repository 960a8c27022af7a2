import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import type { Span } from '../engine/span.ts';
import { type DeltaRow, rowKey } from './deltaRow.ts';
import { joinDeltas, joinInSlices } from './joinDeltas.ts';
import { LiveDeltaEvidence } from './liveDeltaEvidence.ts';
import { hostOf } from './webHosts.ts';

const [LAUNCH, HIRING] = ['app:Slack#convo:launch', 'app:Slack#convo:hiring'];
const [PAGE, GMAIL] = ['https://example.com/', 'https://mail.google.com/mail/u/0'];

/** Times are in seconds. */
const aSpan = (
  span_id: string,
  surface_identity: string,
  from: number,
  to: number,
  more: Partial<Span> = {},
) =>
  ({
    span_id,
    user_id: 'ada',
    app: surface_identity.startsWith('app:') ? 'Slack' : 'Arc',
    surface_identity,
    first_opened_at: from * 1000,
    last_active_at: to * 1000,
    ...more,
  }) as Span;

const aRow = (at: number, more: Partial<DeltaRow>) =>
  ({ ts: at * 1000, user_id: 'ada', kind: 'delta', author: null, text: 'Hi', ...more }) as DeltaRow;
const native = (at: number, more: Partial<DeltaRow> = {}) =>
  aRow(at, { read: 'ax', app: 'Slack', surface_identity: 'app:Slack', ...more });
const web = (at: number, more: Partial<DeltaRow> = {}) =>
  aRow(at, { read: 'web', surface_identity: PAGE, ...more });
const typed = (at: number, text: string) => web(at, { author: 'user', text });
const click = (at: number, target: string, surface_identity = PAGE) =>
  web(at, { kind: 'click', text: undefined, target, surface_identity });

describe('the join', () => {
  const spans = [
    aSpan('a', LAUNCH, 0, 100),
    aSpan('b', HIRING, 135, 200),
    aSpan('c', LAUNCH, 168, 170),
    aSpan('w', PAGE, 0, 100),
  ];

  it.each<[string, DeltaRow, [string | null, number] | undefined]>([
    ['a late read to the end of its span', native(320), ['b', 199_999]],
    ['no read that is too late', native(381), undefined],
    ['a line to the span behind', native(130), ['a', 99_999]],
    ['a snapshot to the span ahead', native(130, { kind: 'snapshot' }), ['b', 135_000]],
    ['a named read to the nearest span of its name', native(160, { read_identity: LAUNCH }), ['c', 168_000]],
    ['no named read to a span of another name', native(50, { read_identity: HIRING }), undefined],
    ['a web row to the span that just ended', web(120), ['w', 120_000]],
    ['a later web row to its surface alone', web(140), [null, 140_000]],
  ])('gives %s', (_, row, place) => {
    const { deltas, snapshots, stats } = joinDeltas({ rows: [row], spans });
    const [joined] = [...deltas, ...snapshots];
    expect(joined && [joined.span_id, joined.t]).toEqual(place);
    expect(stats.unjoined_native).toBe(place ? 0 : 1);
  });

  const mail = (at: number) => web(at, { surface_identity: GMAIL, text: ' Ada L\nto  Grace\nSee you\nsoon' });
  const said = (author: string) => native(1, { author, text: `${author} Hi` });

  it.each<[string, DeltaRow[], object]>([
    ['"You"', [said('You:')], { you: true, text: 'Hi', verb: null }],
    ['their name in a reply', [said('ada l replying to Jo:')], { you: true, text: 'Hi' }],
    ['a longer name', [said('Ada Lee:')], { you: false, text: 'Ada Lee: Hi' }],
    [
      'a click before it',
      [click(0, 'Open'), click(2, 'Send \u202A(⌘Enter)\u202C'), typed(10, 'Hi'), click(11, 'Undo')],
      { verb: 'send' },
    ],
    ['a click long before it', [click(0, 'Send'), typed(12, 'Hi')], { verb: null }],
    [
      'a mail after its click',
      [click(0, 'Send', GMAIL), mail(3)],
      { you: true, verb: 'send', text: 'to Grace: See you soon' },
    ],
    ['a mail without one', [click(0, 'Send', GMAIL), mail(7)], { you: false }],
  ])('tells who wrote a line by %s', (_, rows, line) => {
    const malformed = [null, { kind: 'delta', text: 'no time' }, web(1, { text: 7 as never })] as DeltaRow[];
    expect(joinDeltas({ rows: [...malformed, ...rows], spans, selfNames: ['Ada L'] }).deltas).toMatchObject([
      line,
    ]);
  });

  it('gives the same lines in slices as in one go', async () => {
    const rows = Array.from({ length: 2500 }, (_, at) => (at * 7919) % 2500).flatMap((at) => [
      at % 2 ? typed(at / 10, `Line ${at}`) : native(at / 10, { text: `Line ${at}` }),
      ...(at % 300 ? [] : [click(at / 10, `Send ${at}`)]),
    ]);
    expect(await joinInSlices({ rows, spans })).toEqual(joinDeltas({ rows, spans }).deltas);
  });

  it('keys rows and hosts in a way that stored files rely on', () => {
    expect(rowKey(web(1, { text: 'abc' }))).toBe(`1000|delta|${PAGE}|a9993e364706`);
    expect(['https://www.www.a.com/x', 'app:Slack', 'no address'].map(hostOf)).toEqual([
      'www.a.com',
      '',
      null,
    ]);
  });
});

describe('live evidence', () => {
  const NOW = 1000;

  function aLedger(rows: DeltaRow[] = []) {
    const folder = mkdtempSync(join(tmpdir(), 'live-deltas-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const deltasPath = join(folder, 'task-deltas.jsonl');
    writeFileSync(deltasPath, rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
    const world = { userId: 'ada' as string | null, now: NOW };
    const launch = () =>
      new LiveDeltaEvidence({
        deltasPath,
        spans: () => [],
        selfNames: () => [],
        userId: () => world.userId,
        isSendable: () => true,
        now: () => world.now * 1000,
      });
    return { world, launch, sentPath: join(folder, 'task-sent-lines.jsonl') };
  }

  function textsOf(evidence: LiveDeltaEvidence, ...batch: Span[]) {
    evidence.stamp(batch, NOW * 1000);
    return batch.map((span) => span._deltaText);
  }

  it("heads a span's lines with its view, and shows others only where the person wrote", () => {
    const evidence = aLedger().launch();
    const rows = [
      native(5, { kind: 'snapshot', read_identity: LAUNCH, text: 'v'.repeat(3000) }),
      native(10, { read_identity: LAUNCH, author: 'Jo:', text: `Jo: ${'o'.repeat(450)}` }),
      native(20, { read_identity: LAUNCH, author: 'You:', text: 'You: Fine' }),
      native(150, { read_identity: HIRING, author: 'Jo:', text: 'Jo: Anybody?' }),
      click(300, 'Send'),
      typed(301, 'A "quote"'),
      web(310, { surface_identity: 'https://news.example/' }),
      { ...typed(302, 'Not hers'), user_id: 'grace' },
    ];
    for (const row of rows) evidence.push(row);
    const batch = [
      aSpan('a', LAUNCH, 0, 100),
      aSpan('b', HIRING, 100, 200),
      aSpan('c', PAGE, 290, 305, { surface_text: 'Seen before', _resend: true }),
      aSpan('d', 'https://news.example/', 305, 400),
    ];
    expect(textsOf(evidence, ...batch)).toEqual([
      `${'v'.repeat(500)}\n\nother: Jo: ${'o'.repeat(296)}\nyou: Fine`,
      null,
      'you: send "A \\"quote\\""',
      null,
    ]);
  });

  it('lets the view give way to the lines, and a stray line ride the next span of its surface', () => {
    const evidence = aLedger().launch();
    for (const row of [typed(50, 'y'.repeat(3895)), typed(900, 'late'), typed(NOW + 1, 'future')])
      evidence.push(row);
    const [second, first] = textsOf(
      evidence,
      aSpan('2', PAGE, 300, 400),
      aSpan('1', PAGE, 100, 200, { surface_text: 'v'.repeat(500) }),
    );
    expect([first?.indexOf('\n'), first?.length, second]).toEqual([98, 4000, 'you: late']);
  });

  it('spends a line only by a call that carried it and was answered, and then for good', async () => {
    const { launch, sentPath } = aLedger([typed(10, 'Hi')]);
    const evidence = launch();
    const loading = evidence.load();
    // The recorder hands over a row that the ledger holds too.
    evidence.push(typed(10, 'Hi'));
    await loading;
    const span = aSpan('1', PAGE, 0, 100);
    const call = (carried: string[]) => {
      const [text] = textsOf(evidence, span);
      evidence.noteSent(new Set(carried));
      return text;
    };
    call([]);
    evidence.noteAnswer(true);
    expect([evidence.typedIn(span), call(['1']), evidence.resendDue(aSpan('2', PAGE, 100, 200))]).toEqual([
      true,
      'you: Hi',
      false,
    ]);
    evidence.noteAnswer(false);
    expect([evidence.resendDue(span), call(['1'])]).toEqual([true, 'you: Hi']);
    evidence.noteAnswer(true);
    await evidence.flush();
    expect(readFileSync(sentPath, 'utf8')).toBe(`{"ts":10000,"key":"${rowKey(typed(10, 'Hi'))}"}\n`);

    const relaunched = launch();
    await relaunched.load();
    expect([...textsOf(evidence, span), ...textsOf(relaunched, span)]).toEqual([null, null]);
  });

  it('knows what was sent even when the file of it cannot be tidied', async () => {
    const { launch, sentPath } = aLedger([typed(10, 'Sent'), typed(20, 'New')]);
    const kept = `${JSON.stringify({ ts: 10_000, key: rowKey(typed(10, 'Sent')) })}\n`;
    writeFileSync(sentPath, `{"ts":-200000000,"key":"old"}\n${kept}{"torn`);
    mkdirSync(`${sentPath}.tmp`);
    const evidence = launch();
    await expect(evidence.load()).rejects.toThrow();
    expect(textsOf(evidence, aSpan('1', PAGE, 0, 100))).toEqual(['you: New']);

    rmSync(`${sentPath}.tmp`, { recursive: true });
    await launch().load();
    expect(readFileSync(sentPath, 'utf8')).toBe(kept);
  });

  it('has nothing for another person, and forgets after twelve hours', async () => {
    const { launch, world } = aLedger([typed(10, 'Hi')]);
    const evidence = launch();
    await evidence.load();
    const span = aSpan('1', PAGE, 0, 100);
    expect(evidence.resendDue(span)).toBe(true);
    world.userId = 'grace';
    expect(evidence.resendDue(span)).toBe(false);
    Object.assign(world, { userId: 'ada', now: 11 + 12 * 3600 });
    expect(textsOf(evidence, span)).toEqual([null]);
  });
});
