/** One speed requirement: what is measured, against what, and how many times slower it may be. */
export interface Comparison {
  name: string;
  /** The largest ratio of `subject` to `baseline` that is good enough. */
  limit: number;
  subject: () => unknown;
  baseline: () => unknown;
  /**
   * How often the baseline runs in a row where one run is a fraction of the subject's work. Both then
   * take equally long, so that a busy machine interrupts them equally often. The ratio is still to one.
   */
  baselineRuns?: number;
  /** Runs after each of the two and is not timed. */
  cleanUp?: () => unknown;
  /** How often each of the two is timed, in turns; the medians are compared. */
  rounds?: number;
}

/**
 * Times both functions in turns, so that a busy machine slows both alike, and prints the ratio of
 * their medians. A ratio over its limit makes the process end with exit code 1.
 */
export async function compare({
  name,
  limit,
  subject,
  baseline,
  baselineRuns = 1,
  cleanUp,
  rounds = 7,
}: Comparison): Promise<number> {
  const runBaseline = async () => {
    for (let run = 0; run < baselineRuns; run++) await baseline();
  };
  await timeOf(runBaseline, cleanUp);
  await timeOf(subject, cleanUp);
  const times = { baseline: [] as number[], subject: [] as number[] };
  for (let round = 0; round < rounds; round++) {
    times.baseline.push(await timeOf(runBaseline, cleanUp));
    times.subject.push(await timeOf(subject, cleanUp));
  }
  const ratio = (baselineRuns * median(times.subject)) / median(times.baseline);
  return reportRatio(name, ratio, limit);
}

/** Prints a ratio against its limit. One over its limit makes the process end with exit code 1. */
export function reportRatio(name: string, ratio: number, limit: number): number {
  const verdict = ratio <= limit ? "ok" : "TOO SLOW";
  console.log(`${verdict}  ${ratio.toFixed(2)} of at most ${limit}  ${name}`);
  if (ratio > limit) process.exitCode = 1;
  return ratio;
}

async function timeOf(run: () => unknown, cleanUp?: () => unknown): Promise<number> {
  const start = performance.now();
  await run();
  const time = performance.now() - start;
  await cleanUp?.();
  return time;
}

function median(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = sorted.length >> 1;
  if (sorted.length % 2 === 1) return sorted[middle]!;
  return (sorted[middle - 1]! + sorted[middle]!) / 2;
}
