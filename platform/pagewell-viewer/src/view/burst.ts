/** Calls that follow each other within this time, in milliseconds, are one burst. */
const SHORTEST_PAUSE = 120;
/** On a busy machine a burst may have pauses of up to this time. */
const LONGEST_PAUSE = 1000;

/**
 * Runs the work for the first call of a burst and after its last, or at once for an urgent call. When
 * a burst goes on after its supposed end, as on a busy machine, the next end is awaited twice as long.
 */
export function atEdgesOfBurst(work: () => void): (isUrgent: boolean) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pause = 0;
  let lastRun = Number.NEGATIVE_INFINITY;

  function run(): void {
    timer = undefined;
    work();
    lastRun = performance.now();
  }

  return (isUrgent) => {
    const isWaiting = timer !== undefined;
    const isFirst = !isWaiting && performance.now() - lastRun > LONGEST_PAUSE;
    if (isFirst) pause = 0;
    else if (!isWaiting) pause = Math.min(Math.max(2 * pause, SHORTEST_PAUSE), LONGEST_PAUSE);
    clearTimeout(timer);
    if (isUrgent || isFirst) run();
    else timer = setTimeout(run, pause);
  };
}
