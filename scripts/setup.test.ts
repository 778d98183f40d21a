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

/** A copy of the set-up in a folder of its own, and one for programs that take the place of the machine's. */
function copyOfSetUp() {
  const project = temporaryFolder();
  const pathOf = (name: string) => join(project, name);
  const browser = "platform/shell/src/find-chromium.mjs";
  for (const file of ["scripts/setup.mjs", "scripts/files.mjs", browser])
    cpSync(file, pathOf(file));
  const tools = temporaryFolder();
  writeFileSync(join(tools, "npm"), NPM, { mode: 0o755 });
  const run = (env: NodeJS.ProcessEnv) => {
    const source = `import { runScript, setUp } from "./scripts/setup.mjs"; runScript(setUp);`;
    return spawnSync(process.execPath, ["--input-type=module", "-e", source], {
      cwd: project,
      encoding: "utf8",
      env: {
        PATH: [tools, dirname(process.execPath), process.env.PATH].join(delimiter),
        TEST_NODE: process.execPath,
        ...env,
      },
    });
  };
  return { pathOf, tools, run };
}

test("packages are installed anew after an installation that was killed, and otherwise kept", () => {
  const { pathOf, run } = copyOfSetUp();

  /** Sets the project up with this version of its packages, and returns how npm was called. */
  const setUp = (version: string, end = "exit 0") => {
    const lock = { packages: { "node_modules/node": { version } } };
    writeFileSync(pathOf("package-lock.json"), JSON.stringify(lock));
    writeFileSync(pathOf("called"), "");
    run({ TEST_END: end });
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

test("a browser that is too old is named, until another one takes its place", () => {
  const { pathOf, tools, run } = copyOfSetUp();
  writeFileSync(
    pathOf("package-lock.json"),
    `{"packages": {"node_modules/node": {"version": "1"}}}`,
  );
  const browser = join(tools, "browser");
  const setUpWith = (version: string) => {
    writeFileSync(browser, `#!/bin/sh\necho "Chromium ${version}"\n`, { mode: 0o755 });
    return run({ TEST_END: "exit 0", TESSARY_CHROMIUM: browser }).stderr;
  };
  expect(setUpWith("120.0.6099.224 built on a system 12")).toContain(
    `newer, and ${browser} is version 120: update it`,
  );
  expect(setUpWith("156.0.8078.159")).toBe("");
});
