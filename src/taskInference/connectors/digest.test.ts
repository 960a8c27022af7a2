import { expect, it } from 'vitest';
import { digest, scrubbed, surfaceTextOf } from './digest.ts';

const prompt = (text: string, ts = 0, cwd: string | null = null) => {
  return { text, ts, cwd, gitBranch: null, sessionId: 'a', agent: 'codex' };
};

it.each([
  [
    'puts the newest first, each behind its folder',
    [prompt('Fix\n  it', 1, 'C:\\code\\webapp\\'), prompt(' ', 2), prompt('Test it', 3)],
    'Test it  ·  [webapp] Fix it',
  ],
  ['counts the folder', [prompt('x'.repeat(800), 1, '/a')], `[a] ${'x'.repeat(496)}`],
  ['reads a folder of any length', [prompt('Fix it', 1, 'x'.repeat(300_000))], `[${'x'.repeat(499)}`],
  ['cuts the last piece', [prompt('x'.repeat(490), 2), prompt('yyyyyyy')], `${'x'.repeat(490)}  ·  yyyyy`],
  ['ends without a separator', [prompt('x'.repeat(495), 2), prompt('y')], 'x'.repeat(495)],
  ['halves no emoji', [prompt(`${'x'.repeat(499)}😀`)], 'x'.repeat(499)],
])('%s', (_what, prompts, line) => {
  expect(digest(prompts)).toBe(line);
});

it.each([
  '/Users/ada/webapp/.claude/worktrees/eager-tharp',
  'C:\\code\\webapp\\.claude\\worktrees\\eager-tharp\\',
  '/Users/ada/webapp/.worktrees/fix-login',
  '/Users/ada/webapp.worktrees/fix-login',
  '/Users/ada/.cursor/worktrees/webapp/a1b2c',
  '/Users/ada/.claude-worktrees/webapp/eager-tharp',
  '/Users/ada/.codex/worktrees/a1b2/webapp',
  '/Users/ada/conductor/workspaces/webapp/tokyo',
  '/Users/ada/worktrees/webapp',
])('takes %s for work on webapp', (cwd) => {
  expect(digest([prompt('Fix it', 1, cwd)])).toBe('[webapp] Fix it');
});

it('names the folder within a worktree where the agent works in one', () => {
  expect(digest([prompt('Fix it', 1, '/webapp/.claude/worktrees/eager-tharp/api')])).toBe('[api] Fix it');
});

it('stays within its length when a folder’s name is redacted', () => {
  const text = surfaceTextOf([prompt('word '.repeat(200), 1, '/token=a')]);
  expect(text).toMatch(/^\[‹redacted›/);
  expect(text).toHaveLength(500);
});

it('lets no half of a secret through the cut of a long paste', () => {
  const paste = `Use ${' '.repeat(3980)}ghp_${'a1B2'.repeat(9)}`;
  expect(surfaceTextOf(scrubbed([prompt(paste)]))).toBe('Use');
});
