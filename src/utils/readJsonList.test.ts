import fc from 'fast-check';
import { expect, it } from 'vitest';
import { readJsonList } from './readJsonList.ts';

async function* inChunks(text: string, size: number) {
  const bytes = Buffer.from(text);
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size);
}

it('reads any list as it was written, wherever the chunks end', async () => {
  const item = fc.oneof(fc.jsonValue(), fc.string({ unit: fc.constantFrom(...'"\\,]}é😀') }));
  await fc.assert(
    fc.asyncProperty(fc.array(item), fc.integer({ min: 1, max: 40 }), async (list, size) => {
      const text = ` ${JSON.stringify(list, null, size % 2)}`;
      expect(await readJsonList(inChunks(text, size))).toEqual(JSON.parse(text));
    }),
  );
});

it.each(['', 'null', '{"rows":[]}', '[{"a":1},{"a"', '[{"a":}]'])('fails on %j', async (text) => {
  await expect(readJsonList(inChunks(text, 3))).rejects.toThrow();
});
