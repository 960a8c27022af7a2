export interface BenchRow {
  name: string;
  value: number;
  unit: string;
  /** What the value should be, such as "< 50"; empty for a figure that explains another. */
  goal: string;
  ok: boolean;
}

/** Explains another figure, and has no goal of its own. */
export function figure(name: string, value: number, unit: string): BenchRow {
  return { name, value, unit, goal: '', ok: true };
}

const withGoal =
  (sign: string, meets: (value: number, limit: number) => boolean) =>
  (name: string, value: number, unit: string, limit: number): BenchRow => ({
    name,
    value,
    unit,
    goal: `${sign} ${Number(limit.toFixed(1))}`,
    ok: meets(value, limit),
  });

export const below = withGoal('<', (value, limit) => value < limit);
export const atMost = withGoal('<=', (value, limit) => value <= limit);
export const above = withGoal('>', (value, limit) => value > limit);

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

export function timeOf(run: () => unknown): number {
  const startMs = performance.now();
  run();
  return performance.now() - startMs;
}

export function medianMs(run: () => unknown, runs: number): number {
  return median(Array.from({ length: runs }, () => timeOf(run)));
}

/**
 * What a run costs on average, in milliseconds of processor time: other programs don't count, nor does what leads up to
 * the run.
 */
export async function costMs(run: (index: number) => unknown, prepare = async () => {}): Promise<number> {
  const runs = 200;
  let microseconds = 0;
  for (let index = 0; index < runs; index++) {
    await prepare();
    const before = process.cpuUsage();
    await run(index);
    const { user, system } = process.cpuUsage(before);
    microseconds += user + system;
  }
  return microseconds / 1000 / runs;
}

/** Measures the longest time for which the event loop is held up, until `end`. */
export function watchHoldUps() {
  let longestMs = 0;
  let lastMs = performance.now();
  const look = () => {
    longestMs = Math.max(longestMs, performance.now() - lastMs);
    lastMs = performance.now();
  };
  const timer = setInterval(look);
  return {
    async end() {
      await new Promise((done) => setTimeout(done, 10));
      clearInterval(timer);
      return longestMs;
    },
  };
}
