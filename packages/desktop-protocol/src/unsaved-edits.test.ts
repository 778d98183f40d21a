import { expect, test } from "vitest";
import type { UnsavedChangesAnswer } from "./results.ts";
import { settleUnsavedEdits, type UnsavedEdits } from "./unsaved-edits.ts";

const FULL = new Error("the disk is full");
const SAVED = { status: "saved" } as const;
const conflict = (disk: string) => ({ status: "conflict", disk }) as const;
type Save = Awaited<ReturnType<UnsavedEdits["save"]>> | Error;

test.each<[string, boolean, (UnsavedChangesAnswer | Save)[], string, string]>([
  ["saved without a question", true, [SAVED], "saved", "save"],
  ["cancelled", true, [FULL, "cancel"], "kept", "save, failed, ask"],
  ["discarded", false, ["discard"], "discarded", "ask"],
  [
    "saved over each version found",
    true,
    [conflict("b"), "save", conflict("c"), "save", SAVED],
    "saved",
    "save, ask, save over b, ask, save over c",
  ],
  [
    "saved at the second try",
    false,
    ["save", FULL, "save", SAVED],
    "saved",
    "ask, save, failed, ask, save",
  ],
  ["closed meanwhile", false, ["save", null], "saved", "ask, save"],
])("edits that are %s", async (_, isAutosaved, events, ending, steps) => {
  const log: string[] = [];
  const settled = await settleUnsavedEdits({
    docPath: "a.md",
    isAutosaved,
    async ask() {
      log.push("ask");
      return events.shift() as UnsavedChangesAnswer;
    },
    async save(options) {
      log.push(options ? `save over ${options.overwrite}` : "save");
      const save = events.shift() as Save;
      if (save instanceof Error) throw save;
      return save;
    },
    onSaveFailed: () => log.push("failed"),
  });
  expect([settled, log.join(", ")]).toEqual([ending, steps]);
});
