import { expect, it } from 'vitest';
import { readShellLink } from './startMenu.ts';

/** Saved by the system's own interface for shortcuts. */
const SHORTCUT = `
TAAAAAEUAgAAAAAAwAAAAAAAAEb3AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAQAAAAAAAAAAAAAAAAAA
AOcAFAAfAOBP0CDqOmkQotgIACswMJ0ZACNDOlwAAAAAAAAAAAAAAAAAAAAAAAAAPAAxAAAAAACbXVEhEAB3aW5kb3dzACYAAAAA
AAAAm11RIZtdUSEAAAAAdwBpAG4AZABvAHcAcwAAABYAQAAxAAAAAACbXVEhEABzeXN0ZW0zMgAAKAAAAAAAAACbXVEhm11RIQAA
AABzAHkAcwB0AGUAbQAzADIAAAAYADwAMgAAAAAAAAAAAAAAY21kLmV4ZQAmAAAAAAAAAAAAAAAAAAAAAAAAAGMAbQBkAC4AZQB4
AGUAAAAWAAAASgAAABwAAAABAAAAHAAAAC0AAAAAAAAASQAAABEAAAADAAAAAAAAQxAAAAAAQzpcd2luZG93c1xzeXN0ZW0zMlxj
bWQuZXhlAAARAFMAbwBtAGUAIABkAGUAcwBjAHIAaQBwAHQAaQBvAG4AAAAEAEMAOgBcAAAAHQAtAC0AcAByAG8AYwBlAHMAcwBT
AHQAYQByAHQAIAAiAEYAbwBvACAAQgBhAHIALgBlAHgAZQAiAAAAHABDADoAXAB3AGkAbgBkAG8AdwBzAFwAcwB5AHMAdABlAG0A
MwAyAFwAYwBtAGQALgBlAHgAZQAAAAAAAAA=`;

it('reads what a shortcut starts, and nothing from a damaged one', () => {
  const file = Buffer.from(SHORTCUT, 'base64');
  expect(readShellLink(file)).toEqual({
    program: 'C:\\windows\\system32\\cmd.exe',
    arguments: '--processStart "Foo Bar.exe"',
  });
  expect(() => readShellLink(file.subarray(0, 90))).toThrow();
  expect(readShellLink(Buffer.alloc(100))).toEqual({ program: null, arguments: '' });
});
