import { type DayRange, daysBetweenKeys, shiftDateKey } from '@workmosaic/shared';

/** A language model can't take in much more at once. */
const MOST_BYTES = 80 * 1024;

/**
 * The answer for as many whole days from the first on as fit, and for one at least. Where it leaves some out, the line
 * before the last names the day to go on with.
 */
export function answerForFittingDays(range: DayRange, answerFor: (range: DayRange) => string): string {
  const firstDays = (count: number) => ({ ...range, toDate: shiftDateKey(range.fromDate, count - 1) });
  const answers = new Map<number, string>();
  const answerFitting = (count: number): boolean => {
    answers.set(count, answerFor(firstDays(count)));
    return Buffer.byteLength(answers.get(count)!) <= MOST_BYTES;
  };
  let fitting = daysBetweenKeys(range.fromDate, range.toDate) + 1;
  if (!answerFitting(fitting)) {
    let tooMany = fitting;
    fitting = 1;
    while (tooMany - fitting > 1) {
      const between = Math.floor((fitting + tooMany) / 2);
      if (answerFitting(between)) fitting = between;
      else tooMany = between;
    }
  }
  const { toDate } = firstDays(fitting);
  const answer = answers.get(fitting) ?? answerFor(firstDays(fitting));
  if (toDate === range.toDate) return answer;
  const lastLine = answer.lastIndexOf('\n') + 1;
  const next = `The days up to ${toDate}. For the next ones, ask again with from ${shiftDateKey(toDate, 1)}.`;
  return `${answer.slice(0, lastLine)}${next}\n${answer.slice(lastLine)}`;
}
