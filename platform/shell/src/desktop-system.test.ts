/*
 * Checks what happens to an address when the system's opener fails: a web address goes on to the
 * browser, another kind is refused. Real shell scripts in a temporary folder play the opener and
 * the browser, and environment variables lead to them. The browser script writes its arguments to
 * a file, which the tests read back to see whether it ran and with what.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, expect, test, vi } from "vitest";
import { DesktopSystem } from "./desktop-system.ts";
import { BROWSER_SETTING } from "./find-chromium.mjs";

// Otherwise the fake programs would stay on PATH for later tests.
afterEach(() => {
  vi.unstubAllEnvs();
});

/** A system whose opener fails after `opener`, with a fake browser that records its arguments. */
function systemWithoutOpener({ opener = "", browser }: { opener?: string; browser: string }) {
  const folder = temporaryFolder();
  const command = (name: string, script: string) => {
    const path = join(folder, name);
    writeFileSync(path, `#!/bin/sh\n${script}\n`);
    chmodSync(path, 0o755);
    return path;
  };
  command(process.platform === "darwin" ? "open" : "xdg-open", `${opener}\nexit 3`);
  const shown = join(folder, "shown");
  // The folder comes first so that the fake opener hides the real one; the rest stays because the
  // scripts need commands such as `sleep`.
  vi.stubEnv("PATH", folder + delimiter + process.env.PATH);
  vi.stubEnv("DISPLAY", ":0");
  vi.stubEnv(BROWSER_SETTING, command("browser", `echo "$@" > '${shown}'; ${browser}`));
  // The copy is taken after the stubs, since programs are started with this environment.
  const system = new DesktopSystem({ ...process.env }, undefined, () =>
    Promise.reject(new Error("no thumbnails")),
  );
  return { system, shown: () => (existsSync(shown) ? readFileSync(shown, "utf8") : "") };
}

test("without a default browser, a page opens in the browser of the windows", async () => {
  const { system, shown } = systemWithoutOpener({ browser: "exit 0" });
  await system.openExternal("https://outside.example/terms");
  // The leading space shows that options precede the address, and `$` that it comes last.
  expect(shown()).toMatch(/ https:\/\/outside\.example\/terms\n$/);
});

test("an address that no program can open is refused with a sentence", async () => {
  const { system, shown } = systemWithoutOpener({ browser: "exit 1" });
  await expect(system.openExternal("https://outside.example/terms")).rejects.toThrow(
    "No web browser could be opened.",
  );
  await expect(system.openExternal("mailto:anna@example.com")).rejects.toThrow(
    "No program on this computer opens such links.",
  );
  // The file still holds the arguments of the first call, as a mail address is never passed to the
  // browser.
  expect(shown()).not.toContain("mailto:");
});

test("a page also opens when the opener fails only after a while", async () => {
  const opened = join(temporaryFolder(), "opened");
  const { system, shown } = systemWithoutOpener({
    opener: `until [ -e '${opened}' ]; do sleep 0.1; done`,
    browser: "exit 0",
  });
  // The opener is still looping, so this resolves through the three-second limit, before the
  // browser is tried.
  await system.openExternal("https://outside.example/terms");
  expect(shown()).toBe("");
  // Ends the loop; the opener exits with 3 and the pending attempt goes on to the browser.
  writeFileSync(opened, "");
  await vi.waitUntil(() => shown().includes("https://outside.example/terms"), { timeout: 30_000 });
});
