import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { systemPrompt } from "./system-prompt.ts";

const SCRATCH = { scratch: "/state/scratch/job-1" };

test.each<[string, object, string | undefined]>([
  [
    "picked documents",
    { ...SCRATCH, hasLinksOnly: true },
    "You can change those documents and your new files, but no others, and can't run commands.",
  ],
  [
    "no folder",
    SCRATCH,
    "You can write and change files only in these two folders, and can't run commands.",
  ],
  ["a folder", {}, "You can write and change files only in this folder, and can't run commands."],
  [
    "picked documents and full access",
    { ...SCRATCH, hasLinksOnly: true, hasCommands: true },
    undefined,
  ],
  ["a folder and full access", { hasCommands: true }, undefined],
])("with %s, the agent is told what it can change", async (_, surroundings, reach) => {
  const none = join(temporaryFolder(), "none.md");
  const prompt = await systemPrompt({
    folder: "/job",
    scratch: undefined,
    hasLinksOnly: false,
    hasCanvas: false,
    hasCommands: false,
    skills: [],
    systemPromptFile: none,
    instructionsFile: none,
    ...surroundings,
  });
  expect(/^You can .*/m.exec(prompt)?.[0]).toBe(reach);
  expect(prompt.includes("link each new document")).toBe("scratch" in surroundings);
});
