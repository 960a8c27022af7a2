import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { it } from 'vitest';
import { allOf, LIMIT_MS } from './recordedDays.ts';

it.concurrent.for(['darwin', 'win32'])(
  'leaves a real process alive whose id a blocked application of a played %s has',
  { timeout: LIMIT_MS },
  async (platform, { expect, onTestFinished }) => {
    const bystander = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
    onTestFinished(() => void bystander.kill());
    const { blocks } = await allOf({
      platform,
      settings: {
        onboarding_completed: true,
        static_block_list: ['node'],
        experimental_ai_enabled: true,
      },
      events: [
        { at: '00:00:00', focus: { app: 'Notes' } },
        { at: '00:01:00', focus: { app: 'node', pid: bystander.pid } },
        { at: '00:02:00', end: true },
      ],
    });
    expect(blocks).toMatchObject([{ app_name: 'node' }]);
    expect([bystander.exitCode, bystander.signalCode]).toEqual([null, null]);
  },
);

it.concurrent("opens nothing in the real home, nor where the agents' real variables point", {
  timeout: LIMIT_MS,
}, async ({ expect, onTestFinished }) => {
  const home = mkdtempSync(join(tmpdir(), 'real-home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const agentFolders = { CLAUDE_CONFIG_DIR: '.claude', CODEX_HOME: '.codex', COPILOT_HOME: '.copilot' };
  for (const file of [
    '.claude/projects/a/b.jsonl',
    '.codex/sessions/rollout-b.jsonl',
    '.copilot/session-state/b/events.jsonl',
    '.gitconfig',
    'code/.git/HEAD',
  ]) {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    writeFileSync(join(home, file), 'marked');
  }
  // Reading a file or listing a folder renews a time of access that is older than the last change.
  const marked = ['', ...readdirSync(home, { recursive: true, encoding: 'utf8' })].map((path) =>
    join(home, path),
  );
  for (const path of marked) utimesSync(path, 0, new Date());

  const variables = Object.entries(agentFolders).map(([name, folder]) => [name, join(home, folder)]);
  const { timeline, pushes } = await allOf(
    {
      settings: { read_git_history: true, read_app_text_content: true },
      events: [
        { at: '00:00:00', focus: { app: 'Terminal' } },
        { at: '00:00:10', prompt: { conversation: 'one', text: 'fix the login redirect' } },
        {
          at: '00:20:00',
          push: { repository: 'acme/webapp', branch: 'main', commits: ['Fix the redirect'] },
        },
        { at: '00:21:00', restart: true },
        { at: '00:30:00', end: true },
      ],
    },
    { ...process.env, ...Object.fromEntries(variables), HOME: home, USERPROFILE: home, APPDATA: home },
  );
  expect([timeline[0].title, pushes.length]).toEqual(['Fix the login redirect', 1]);
  expect(marked.filter((path) => statSync(path).atimeMs > 0)).toEqual([]);
});
