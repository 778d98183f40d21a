import { reportRatio } from "@kyr/test-kit/bench.ts";
import { prepareAccidents, VICTIM_NAMES } from "../testing/strain/accidents.ts";
import { workLongDay } from "../testing/strain/long-day.ts";
import { openWorkplace } from "../testing/strain/workplace.ts";

/** The whole app through a long day, and then with each of its processes killed again and again. */

const DOCUMENTS = 104;
const KILLS_OF_EACH = 3;

const day = await openWorkplace();
const { before, after } = await workLongDay(day, DOCUMENTS);
await day.close();
for (const name of Object.keys(before).filter((name) => name.endsWith("heap"))) {
  const what = `${name} after ${DOCUMENTS} more documents and twice as many turns against before`;
  reportRatio(what, after[name]! / before[name]!, 1.5);
}

const place = await openWorkplace();
const survive = await prepareAccidents(place);
for (let kill = 0; kill < KILLS_OF_EACH; kill++) {
  for (const victim of VICTIM_NAMES) {
    await survive(victim, Math.round(Math.random() * 3000));
  }
}
console.log("ok  no killed process has lost anything");
await place.close();
