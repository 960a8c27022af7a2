import fc from 'fast-check';
import { expect, it } from 'vitest';
import { type Box, makeRoomForLines } from './roomForLines.ts';

const [LINE, LEAST, SHIFT] = [16, 12, 32];
const part = fc.record({
  gap: fc.oneof(fc.constant(0), fc.nat(60)),
  height: fc.integer({ min: 1, max: 90 }),
});

it('keeps events near their time, in their order, apart, and above the limit', () => {
  fc.assert(
    fc.property(fc.array(part, { minLength: 1, maxLength: 14 }), fc.nat(20), (parts, later) => {
      let at = 0;
      const boxes = parts.map(({ gap, height }): Box => {
        const top = at + gap;
        at = top + height;
        return { top, height, width: 100, xOffset: 0 };
      });
      const starts = boxes.map(({ top }) => top);
      const limit = at + later;
      makeRoomForLines(boxes, { line: LINE, leastLine: LEAST, shift: SHIFT, limitOf: () => limit });
      boxes.forEach(({ top, height }, index) => {
        expect(Math.abs(top - starts[index])).toBeLessThanOrEqual(SHIFT + 0.1);
        expect(height).toBeGreaterThan(0);
        expect(top + height).toBeLessThanOrEqual((boxes[index + 1]?.top ?? limit) + 0.1);
        // Nobody loses the line that their own time gives them.
        if (parts[index].height >= LEAST) expect(height).toBeGreaterThanOrEqual(LEAST - 0.1);
      });
    }),
  );
});
