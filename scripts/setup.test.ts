import { spawnSync } from "node:child_process";
import { cpSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";

/** Stands for npm: notes how it was called, installs the project's own Node, and ends as it is told. */
const NPM = `#!/bin/sh
echo "$1" >> called
mkdir -p node_modules/.bin
ln -sf "$TEST_NODE" node_modules/.bin/node
eval "$TEST_END"
`;

test("packages are installed anew after an installation that was killed, and otherwise kept", () => {
  const project = temporaryFolder();
  const pathOf = (name: string) => join(project, name);
  for (const file of ["setup.mjs", "files.mjs"])
    cpSync(join("scripts", file), pathOf(`scripts/${file}`));
  const browser = "platform/shell/src/find-chromium.mjs";
  cpSync(browser, pathOf(browser));
  const tools = temporaryFolder();
  writeFileSync(join(tools, "npm"), NPM, { mode: 0o755 });

  /** Sets the project up with this version of its packages, and returns how npm was called. */
  const setUp = (version: string, end = "exit 0") => {
    const lock = { packages: { "node_modules/node": { version } } };
    writeFileSync(pathOf("package-lock.json"), JSON.stringify(lock));
    writeFileSync(pathOf("called"), "");
    const source = `import { runScript, setUp } from "./scripts/setup.mjs"; runScript(setUp);`;
    spawnSync(process.execPath, ["--input-type=module", "-e", source], {
      cwd: project,
      env: {
        PATH: [tools, dirname(process.execPath), process.env.PATH].join(delimiter),
        TEST_NODE: process.execPath,
        TEST_END: end,
      },
    });
    return readFileSync(pathOf("called"), "utf8").trim();
  };

  expect(setUp("1", "kill -9 $$")).toBe("ci");
  expect(setUp("1")).toBe("ci");
  expect(setUp("1")).toBe("");
  expect(setUp("2", "exit 1")).toBe("install");
  // npm has put the earlier packages back.
  expect(setUp("1")).toBe("");
  expect(setUp("2")).toBe("install");
  expect(setUp("1")).toBe("install");
  expect(setUp("2", "kill -9 $$")).toBe("install");
  expect(setUp("1")).toBe("ci");
});
