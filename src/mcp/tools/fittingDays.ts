import { type DayRange, daysBetweenKeys, shiftDateKey } from '@workmosaic/shared';

/** A language model can't take in much more at once. */
const MOST_BYTES = 80 * 1024;

/**
 * The answer for as many whole days from the first on as fit, and for one at least. Where it leaves some out, the line
 * before the last names the day to go on with.
 */
export function answerForFittingDays(range: DayRange, answerFor: (range: DayRange) => string): string {
  const isShort = (answer: string) => Buffer.byteLength(answer) <= MOST_BYTES;
  const whole = answerFor(range);
  if (isShort(whole) || range.fromDate === range.toDate) return whole;
  const answerUpTo = (toDate: string) => answerFor({ ...range, toDate });
  let [fitting, tooMany] = [0, daysBetweenKeys(range.fromDate, range.toDate)];
  let answer = answerUpTo(range.fromDate);
  while (tooMany - fitting > 1) {
    const between = Math.floor((fitting + tooMany) / 2);
    const longer = answerUpTo(shiftDateKey(range.fromDate, between));
    if (isShort(longer)) [fitting, answer] = [between, longer];
    else tooMany = between;
  }
  const toDate = shiftDateKey(range.fromDate, fitting);
  const lastLine = answer.lastIndexOf('\n') + 1;
  const next = `The days up to ${toDate}. For the next ones, ask again with from ${shiftDateKey(toDate, 1)}.`;
  return `${answer.slice(0, lastLine)}${next}\n${answer.slice(lastLine)}`;
}
