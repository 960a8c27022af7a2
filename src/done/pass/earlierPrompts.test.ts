import { expect, it } from 'vitest';
import { at } from '../../stats/testing/aTimeline.ts';
import { aSpan } from '../testing/evidence.ts';
import { agentPrompts } from './agentPrompts.ts';
import { earlierPrompts } from './earlierPrompts.ts';

it('takes only the name of another repository for a sign that an agent worked elsewhere', () => {
  const told = [
    ['[Shop] there'],
    ['[shop-fix] worktree'],
    ['untold'],
    ['[site] elsewhere'],
    ['clone', '/shop'],
    ['other-clone', '/notes'],
    ['other-folder', 'site'],
  ];
  const asked = told.map(([text, workplace], index) => {
    const asked_for = workplace ? [workplace] : undefined;
    const fields = { agent_session_key: text, surface_text: text, asked_at: [at(`1${index}:00`)], asked_for };
    return aSpan(text.replace(/.* /, ''), 'Terminal', '09:00', '16:00', fields);
  });
  const before = {
    prompts: agentPrompts(asked),
    threadOf: new Map(asked.map(({ span_id }) => [span_id, span_id])),
    blocks: [],
    repositories: ['github/acme/shop', 'gitlab.example.com/acme/web/site'],
  };
  const push = { id: 'P1', t: at('09:00', '2026-03-11'), item: { repo: 'acme/shop' } };
  expect([...earlierPrompts(before, [push]).keys()]).toEqual(['clone', 'there', 'untold', 'worktree']);
});
