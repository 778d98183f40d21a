import assert from "node:assert";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import { type Census, leaksBetween, takeCensus } from "./census.ts";
import { call, DOCUMENT_KINDS, type Workplace } from "./workplace.ts";

/**
 * After these, each of the two busy jobs has had a document of every kind, and the app keeps as many
 * closed ones as it ever does: four of a kind.
 */
const FIRST_DOCUMENTS = 4 * DOCUMENT_KINDS.length;

/**
 * Works through the first documents and then through so many more. Throws unless the app then comes
 * to hold what it held after the first; returns both counts.
 */
export async function workLongDay(place: Workplace, documents: number) {
  await workThrough(place, 0, FIRST_DOCUMENTS);
  const before = await untilPasses(() => takeCensus(place));
  await workThrough(place, FIRST_DOCUMENTS, FIRST_DOCUMENTS + documents);
  const after = await untilPasses(async (): Promise<Census> => {
    const census = await takeCensus(place);
    assert.deepEqual(leaksBetween(before, census, documents), []);
    return census;
  });
  return { before, after };
}

/**
 * Each document takes two turns: it is opened, read and cited, and then closed. The kinds alternate,
 * and after each set of them the jobs. At the end the idle job is on show, so no transcript is.
 */
async function workThrough(place: Workplace, from: number, to: number): Promise<void> {
  const [idle, ...busy] = place.jobs;
  const kinds = DOCUMENT_KINDS.length;
  for (let number = from; number < to; number++) {
    await place.select(busy[Math.floor(number / kinds) % busy.length]!);
    const name = await place.addDocument(DOCUMENT_KINDS[number % kinds]!, number);
    await place.open(name);
    await place.runTurn(call("read", { path: name, from: 1, to: 1 }), "cite Section");
    await place.closeTab(name);
    // The desk shows every document of the folder.
    rmSync(join(place.folder, name));
  }
  await place.select(idle!);
}
