/*
 * Checks which skills are found among the app's packages, the person's home and the task's folder,
 * and in which order. Each test lays out temporary folders, runs the search and compares what it
 * gives. Odd files and oversized skills must neither block the search nor swell its result.
 */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFiles } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { findSkills } from "./skills.ts";

const skill = (name: string) => `---\nname: ${name}\ndescription: For ${name}.\n---\nDo it.`;
const packageOf = (name: string) => ({ name, entry: `${name}.js`, version: "1", description: "-" });

test("skills come with the app, from the person and from the task's folder", async () => {
  const [runtime, home, folder] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
  const packageSelectionFile = join(home, "enabled-packages.json");
  const packages = ["forms", "charts", "absent"].map(packageOf);
  // The third package has a skill but no entry file, so it must not appear. The first begins with
  // a byte order mark, which must not hide its header.
  putFiles(runtime, {
    "packages.json": JSON.stringify({ packages }),
    "forms.js": "",
    "charts.js": "",
    "packages/forms/SKILL.md": `\ufeff${skill("forms")}`,
    "packages/charts/SKILL.md": skill("charts"),
    "packages/absent/SKILL.md": skill("absent"),
  });
  // Only the first of these counts: the others are in a hidden folder, lack a header or have no
  // skill file.
  putFiles(home, {
    ".agents/skills/letters/SKILL.md": skill("letters"),
    ".agents/skills/.off/SKILL.md": skill("off"),
    ".agents/skills/nameless/SKILL.md": "Just text.",
    ".agents/skills/empty/notes.md": "",
  });
  putFiles(folder, { ".agents/skills/leases/SKILL.md": skill("leases") });
  const environment = { HOME: home, VELTRANE_DOC_RUNTIME: runtime };
  const names = async () =>
    (await findSkills({ folder, environment, packageSelectionFile })).map(
      ({ introduction }) => introduction.split("\n")[0],
    );

  expect(await names()).toEqual(["forms", "charts", "letters", "leases"].map((n) => `name: ${n}`));
  // The selection governs packages alone, and a name that no package has is passed over.
  writeFileSync(packageSelectionFile, '{"enabled":["charts","retired"]}');
  expect(await names()).toEqual(["charts", "letters", "leases"].map((n) => `name: ${n}`));
  // A selection that can't be parsed turns all packages off, whereas a missing one, as above,
  // leaves them on.
  writeFileSync(packageSelectionFile, "broken");
  expect(await names()).toEqual(["letters", "leases"].map((n) => `name: ${n}`));
});

test("a folder whose skill file is a pipe or a folder holds up no task", async () => {
  const folder = temporaryFolder();
  const skills = join(folder, ".agents/skills");
  putFiles(skills, {
    "leases/SKILL.md": skill("leases"),
    "odd/SKILL.md/notes.md": "",
    "pipe/a": "",
  });
  // Opening a pipe to read blocks until something writes to it, so a search that tried would hang
  // here.
  execFileSync("mkfifo", [join(skills, "pipe/SKILL.md")]);
  const environment = { HOME: temporaryFolder() };
  const found = await findSkills({ folder, environment, packageSelectionFile: join(folder, "no") });
  expect(found.map(({ file }) => file)).toEqual([join(skills, "leases/SKILL.md")]);
});

test("a downloaded folder can't fill the model's context with its skills", async () => {
  const folder = temporaryFolder();
  // Name and description have 50,000 characters each, so a single skill taken whole would already
  // break the limit of 40,000 below.
  const skills = Array.from({ length: 100 }, (_, at) => [
    `.agents/skills/s${at}/SKILL.md`,
    skill("word ".repeat(10_000)),
  ]);
  putFiles(folder, Object.fromEntries(skills));
  const environment = { HOME: temporaryFolder() };
  const found = await findSkills({ folder, environment, packageSelectionFile: join(folder, "no") });
  expect(found.length).toBeGreaterThan(10);
  expect(JSON.stringify(found).length).toBeLessThan(40_000);
});
