import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { BROWSER_SETTING } from "../find-chromium.mjs";
import { browserVersion } from "./browser-process.ts";

test("the process goes on while the browser finds out its version", async () => {
  const folder = temporaryFolder();
  const [browser, meanwhile] = [join(folder, "browser"), join(folder, "meanwhile")];
  // Gives up in the end, because a process that is held up can't end the test.
  const script = `for turn in $(seq 100); do
    [ -e '${meanwhile}' ] && exec echo "Browser 156.0.8078.159 built on a system 12"
    sleep 0.1
  done`;
  writeFileSync(browser, `#!/bin/sh\n${script}\n`);
  chmodSync(browser, 0o755);
  vi.stubEnv(BROWSER_SETTING, browser);
  onTestFinished(() => void vi.unstubAllEnvs());

  const version = browserVersion();
  writeFileSync(meanwhile, "");
  expect(await version).toBe("156.0.8078.159");
});
