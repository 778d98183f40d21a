import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { sitDown } from "../testing/person.ts";
import { launchApp } from "../testing/running-app.ts";

test("the debug screenshot is written, and ends the app", async () => {
  const picture = join(temporaryFolder(), "window.png");
  const app = launchApp(temporaryFolder(), {
    KYR_DEBUG_SCREENSHOT: picture,
    KYR_DEBUG_SCREENSHOT_DELAY_MS: "at once",
    KYR_DEBUG_SCREENSHOT_EXIT: "1",
  });
  expect(await once(app, "exit")).toEqual([0, null]);
  expect(readFileSync(picture).toString("latin1", 1, 4)).toBe("PNG");
});

test("the viewer probes open a document and run a script on it", async () => {
  const driver = join(temporaryFolder(), "driver.mjs");
  const document = {
    workspaceRoot: resolve("resources/samples"),
    subpath: "Sample agreement.docx",
  };
  writeFileSync(
    driver,
    `process.on("SIGUSR2", async () => {
      await __kyrViewerEvaluateMount(${JSON.stringify(document)});
      const result = await __kyrViewerEvaluateProbe({ source: "({ editor }, n) => [typeof editor, n]", arg: 7 });
      console.log("probe", JSON.stringify(result));
    });`,
  );
  const person = await sitDown(temporaryFolder(), {
    KYR_E2E_VIEWER_EVALUATE: "1",
    NODE_OPTIONS: `--import=${pathToFileURL(driver)}`,
  });
  await person.signIn();
  const main = person.app.process;
  let printed = "";
  main.stdout!.on("data", (text) => {
    printed += text;
  });
  main.kill("SIGUSR2");
  await eventually(() => expect(printed).toContain('probe ["object",7]'));
});
