import { rmSync, writeFileSync } from 'node:fs';
import { ONE_DAY_MS } from '@workmosaic/shared';
import Database from 'better-sqlite3';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { CONNECTORS } from '../registry.ts';
import { agentHome, asLine, NINE_OCLOCK, typedLine } from '../testing/agentHome.ts';
import { DriftProbe, type DriftProbeOptions } from './driftProbe.ts';
import { PAYLOAD_BUDGET_BYTES } from './report.ts';

const CLAUDE = '.claude/projects/-Users-ada-merger/a.jsonl';
const CURSOR_AGENT = '.cursor/projects/p/agent-transcripts/a/a.jsonl';

function desk(options: Partial<DriftProbeOptions> = {}) {
  const computer = agentHome();
  const post = vi.fn<DriftProbeOptions['post']>(async () => undefined);
  const start = () =>
    new DriftProbe({
      ...computer,
      userDataDir: computer.home,
      consentGranted: () => true,
      appVersion: '1.2.3',
      hostname: 'desk',
      titleMinerStats: () => [],
      senderResults: () => [],
      post,
      ...options,
    });
  const editCursor = (sql: string) => {
    const file = computer.prompt('Plan it', { agent: 'cursor' });
    const db = new Database(file).exec(sql);
    onTestFinished(() => void db.close());
    computer.touch(file);
  };
  return { ...computer, post, start, probe: start(), editCursor };
}

const unknownEnd = asLine({ role: 'user', message: { content: '<user_query>Hi</query>' } });
const scheduled = typedLine('Nightly', NINE_OCLOCK, { origin: { kind: 'schedule' } });
const setBubbles = (json: string) => `UPDATE cursorDiskKV SET value = '${json}'`;

it.each<[string, string, (computer: ReturnType<typeof desk>) => unknown, object]>([
  ['nothing', 'codex', () => {}, { status: 'absent' }],
  [
    'old files',
    'codex',
    (c) => c.prompt('Hi', { agent: 'codex' }, NINE_OCLOCK - 8 * ONE_DAY_MS),
    { status: 'idle' },
  ],
  [
    'compressed files',
    'codex',
    (c) => c.append('.codex/sessions/a.jsonl.zst', ''),
    { status: 'drift', reason: 'compressed_store', zst_recent: 1 },
  ],
  [
    'a prompt',
    'claude-code',
    (c) => c.prompt('Hi'),
    { status: 'healthy', prompts: 1, versions: { '2.1.0': 16 }, dir: { files: 4, ext: { jsonl: 4 } } },
  ],
  [
    'lines of no known kind',
    'claude-code',
    (c) => c.append(CLAUDE, 'a\nb\n'),
    { status: 'drift', reason: 'no_candidates', details: [{ hist: { unparsed: 2 } }] },
  ],
  [
    'sessions in which nobody typed',
    'claude-code',
    (c) => Array.from({ length: 13 }, (_, at) => c.append(`.claude/projects/p/${at}.jsonl`, scheduled)),
    { status: 'healthy_no_typed', agent_only: 12, files: 3 },
  ],
  [
    'a long transcript, by its two ends',
    'claude-code',
    (c) =>
      c.append(
        CLAUDE,
        ['First', 'Middle', 'Last'].map((text) => typedLine(text)).join(`${'x'.repeat(2_200_000)}\n`),
      ),
    { status: 'healthy', details: [{ lines: 2, prompts: 2 }] },
  ],
  [
    'two turns of the person that are lost',
    'cursor-agent',
    (c) => c.append(CURSOR_AGENT, unknownEnd + unknownEnd),
    {
      status: 'partial',
      reason: 'human_rejected',
      details: [{ shapes: { rejected: [{ reason: 'empty', n: 2 }] } }],
    },
  ],
  [
    'what the agent says in the person’s name',
    'claude-code',
    (c) => {
      const notice = (text: string, more = {}) => c.append(CLAUDE, typedLine(text, NINE_OCLOCK, more));
      for (const origin of [undefined, { kind: 'human' }]) {
        notice('The story so far', { origin, isCompactSummary: true });
        notice('Operation stopped by hook: no', { origin });
        notice('[Request interrupted by user]', { origin });
        notice('Another Claude session sent a message: done', { origin });
        notice('Implement the following plan', { origin, planContent: '# Plan' });
      }
      notice('Sum up', { origin: undefined, entrypoint: 'sdk-cli' });
    },
    { status: 'healthy_no_typed', rejected_candidates: 0 },
  ],
  [
    'pictures without a word',
    'cursor-agent',
    (c) => {
      const picture = { content: '[Image]\n<user_query>\n</user_query>' };
      c.append(CURSOR_AGENT, asLine({ role: 'user', message: picture }).repeat(2));
      c.prompt('Hi', { agent: 'cursor-agent' });
    },
    { status: 'healthy', rejected_candidates: 0 },
  ],
  [
    'orders to sub-agents alone',
    'codex',
    (c) => rmSync(c.prompt('Hi', { agent: 'codex' })),
    { status: 'idle' },
  ],
  [
    'orders to sub-agents',
    'copilot-cli',
    (c) =>
      c.append(
        '.copilot/session-state/a/events.jsonl',
        asLine({ type: 'user.message', data: { source: 'agent-1' } }),
      ),
    { status: 'healthy_no_typed' },
  ],
  [
    'many chats',
    'cursor',
    (c) =>
      c.editCursor(`WITH RECURSIVE n(i) AS (SELECT 1 UNION SELECT i + 1 FROM n WHERE i < 250)
        INSERT INTO cursorDiskKV SELECT 'bubbleId:b:' || i, '{"type":2}' FROM n UNION SELECT 'composerData:b', ''`),
    { status: 'healthy', details: [{ counts: { total_rows: 252, user_rows: 1, simulated: 0 } }] },
  ],
  ['no chat', 'cursor', (c) => c.editCursor('DELETE FROM cursorDiskKV'), { status: 'no_data' }],
  ['a lock', 'cursor', (c) => c.editCursor('BEGIN EXCLUSIVE'), { status: 'idle' }],
  ['no table', 'cursor', (c) => c.editCursor('DROP TABLE cursorDiskKV'), { reason: 'schema_error' }],
  ['a moved text', 'cursor', (c) => c.editCursor(setBubbles('{"type":1}')), { reason: 'parse_drift' }],
  [
    'simulated bubbles alone',
    'cursor',
    (c) => c.editCursor(setBubbles('{"type":1,"isSimulatedMsg":true}')),
    { reason: 'shape_drift' },
  ],
])('judges %s of %s', async (_what, slug, arrange, row) => {
  const computer = desk();
  arrange(computer);
  expect(await computer.probe.probeConnector(CONNECTORS.get(slug)!)).toMatchObject(row);
});

describe('the report', () => {
  const renamed = asLine({
    type: 'person',
    says: 'Prepare the merger',
    files: { '/Users/ada/merger.md': 1 },
  });

  it('names a changed format once and its recovery once, without a word of the person', async () => {
    const { append, post, probe, start, touch } = desk();
    const file = append(CLAUDE, renamed);
    expect(await Promise.all([probe.run(), probe.run()])).toMatchObject([
      { alerted: true },
      { alerted: true },
    ]);
    append(CLAUDE, renamed);
    expect(await start().run()).toMatchObject({ reason: 'unchanged', drifted: ['claude-code'] });
    writeFileSync(file, typedLine('Prepare the merger', NINE_OCLOCK, { cwd: '/Users/ada/merger' }));
    touch(file);
    expect(await probe.run()).toMatchObject({ reason: 'cleared', posted: true, alerted: false });
    expect(post.mock.calls).toMatchObject([
      [{ agents: ['claude-code'], app_version: '1.2.3' }],
      [{ agents: [] }],
    ]);
    expect(JSON.stringify(post.mock.calls)).not.toMatch(/merger|Users/);
  });

  it('goes again after a failed post', async () => {
    const { append, post, probe, loggedAs } = desk();
    append(CLAUDE, renamed);
    post.mockRejectedValueOnce(new Error('offline'));
    expect([await probe.run(), await probe.run()]).toMatchObject([{ posted: false }, { posted: true }]);
    expect(loggedAs('drift_alert_error')).toMatchObject([{ error: 'offline' }]);
  });

  it('tells of the other readers too, and is trimmed without cutting their own data', async () => {
    const report = { view: 'chat', anchors: [], missing: [], region: Array(80).fill('x'.repeat(400)) };
    const { post, probe } = desk({
      titleMinerStats: () => [{ key: 'claude', version: '1', walks_ok: 9, titled: 1, streak: 8, report }],
      senderResults: () => [{ agent: 'slack-app-senders', status: 'drift', reason: 'senders_missing' }],
    });
    await probe.run();
    const [[sent]] = post.mock.calls;
    expect(sent.agents).toEqual(['claude-app-title', 'slack-app-senders']);
    expect(JSON.stringify(sent).length).toBeLessThanOrEqual(PAYLOAD_BUDGET_BYTES);
    expect([sent.details[0].title_miner?.region?.length, report.region.length]).toEqual([5, 80]);
  });

  it('needs consent', async () => {
    const { append, post, probe } = desk({ consentGranted: () => false });
    append(CLAUDE, renamed);
    expect(await probe.run()).toEqual({ ran: false, reason: 'no_consent' });
    expect([post.mock.calls, probe.getLastResults()]).toEqual([[], null]);
  });
});

it('answers a burst of wishes for an early run with one, a minute after the last', async () => {
  const { clock, probe } = desk();
  await probe.run();
  const run = vi.spyOn(probe, 'run');
  for (const afterMs of [0, 10_000, 59_999]) {
    await clock.advanceTo(NINE_OCLOCK + afterMs);
    probe.runSoon();
  }
  expect(run).not.toHaveBeenCalled();
  await clock.advanceTo(NINE_OCLOCK + 300_000);
  expect(run).toHaveBeenCalledOnce();
});
