import { onTestFinished, test } from "vitest";
import { prepareAccidents, VICTIM_NAMES } from "../testing/strain/accidents.ts";
import { workLongDay } from "../testing/strain/long-day.ts";
import { openWorkplace } from "../testing/strain/workplace.ts";

/** A short version of `strain.bench.ts`. Processes are counted and found under Linux's `/proc`. */

const LONG = { timeout: 900_000 };

async function sitDownToWork() {
  const place = await openWorkplace();
  onTestFinished(() => place.close());
  return place;
}

test(
  "closed documents leave no process, view, watcher, node or listener behind",
  LONG,
  async () => {
    await workLongDay(await sitDownToWork(), 8);
  },
);

test(
  "no killed process loses a saved edit or a sent prompt, or leaves an orphan",
  LONG,
  async () => {
    const survive = await prepareAccidents(await sitDownToWork());
    // The same moments in every run, spread over a second of work. The bench looks for others.
    for (const [index, victim] of VICTIM_NAMES.entries())
      await survive(victim, (index * 370) % 1000);
  },
);
