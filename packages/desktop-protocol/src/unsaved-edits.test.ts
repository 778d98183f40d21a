/*
 * Plays scripted events against the settling loop and compares both its result and the exact order
 * of questions and saves. Questions and saves take their events from one queue, so each row lists
 * them in the order in which the loop asks for them.
 */
import { expect, test } from "vitest";
import type { UnsavedChangesAnswer } from "./results.ts";
import { settleUnsavedEdits, type UnsavedEdits } from "./unsaved-edits.ts";

const FULL = new Error("the disk is full");
const SAVED = { status: "saved" } as const;
const conflict = (disk: string) => ({ status: "conflict", disk }) as const;
/**
 * An Error in the queue makes the save reject; anything else is what it resolves to.
 */
type Save = Awaited<ReturnType<UnsavedEdits["save"]>> | Error;

// Without an autosave the first step is a question. After a failed save the retry names no
// revision, while after a conflict it names the one just found, as in "save over b" and then "save
// over c".
test.each<[string, boolean, (UnsavedChangesAnswer | Save)[], string, string]>([
  ["saved without a question", true, [SAVED], "saved", "save"],
  ["cancelled", true, [FULL, "cancel"], "kept", "save, ask a.md failed"],
  ["discarded", false, ["discard"], "discarded", "ask a.md"],
  [
    "saved over each version found",
    true,
    [conflict("b"), "save", conflict("c"), "save", SAVED],
    "saved",
    "save, ask a.md changed, save over b, ask a.md changed, save over c",
  ],
  [
    "saved at the second try",
    false,
    ["save", FULL, "save", SAVED],
    "saved",
    "ask a.md, save, ask a.md failed, save",
  ],
  ["closed meanwhile", false, ["save", null], "saved", "ask a.md, save"],
])("edits that are %s", async (_, isAutosaved, events, ending, steps) => {
  const log: string[] = [];
  const settled = await settleUnsavedEdits({
    docPath: "a.md",
    isAutosaved,
    async ask(docPath, obstacle) {
      // The first question has no obstacle, and the filter keeps it from leaving a trailing blank.
      log.push(["ask", docPath, obstacle?.kind].filter(Boolean).join(" "));
      return events.shift() as UnsavedChangesAnswer;
    },
    async save(options) {
      log.push(options ? `save over ${options.overwrite}` : "save");
      const save = events.shift() as Save;
      if (save instanceof Error) throw save;
      return save;
    },
  });
  expect([settled, log.join(", ")]).toEqual([ending, steps]);
});
