import { expect, it } from 'vitest';
import { claudeCode } from './agents/claudeCode.ts';
import { FileAges } from './fileAges.ts';
import { agentHome, NINE_OCLOCK } from './testing/agentHome.ts';

it('looks at a new file of thousands at once, and at each of the others within a few listings', () => {
  const { append, touch } = agentHome();
  const add = (name: string) => ({ connector: claudeCode, file: append(name, '', NINE_OCLOCK) });
  const files = Array.from({ length: 1500 }, (_, at) => add(`${at}.jsonl`));
  const ages = new FileAges();
  const unseen = () => ages.of(files).filter(({ mtimeMs }) => mtimeMs !== NINE_OCLOCK).length;
  expect([unseen(), unseen()]).toEqual([500, 0]);

  const later = NINE_OCLOCK + 1000;
  files.push(add('new.jsonl'));
  for (const { file } of files) touch(file, later);
  const seenAgain = () => ages.of(files).filter(({ mtimeMs }) => mtimeMs === later);
  expect(seenAgain().at(-1)?.file).toBe(files.at(-1)?.file);
  expect(seenAgain()).toHaveLength(files.length);
});
