import { readFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, expect, test, vi } from "vitest";
import { createFatalPath, FatalStageError } from "./fatal.ts";

const stderr = vi.spyOn(console, "error").mockImplementation(() => {});
afterEach(() => stderr.mockClear());

function appIn(
  userDataFolder: string,
  env = {},
  report = vi.fn(() => new Promise<void>(() => {})),
) {
  const exited = Promise.withResolvers<number>();
  const showErrorBox = vi.fn(async () => {
    // The dialog fails as well, and the app must exit all the same.
    throw new Error("There is no screen.");
  });
  const fatal = createFatalPath({
    app: { userDataFolder, exit: exited.resolve },
    dialogs: { showErrorBox },
    env,
    report,
    secureWork: async () => {},
  });
  return { fatal, exitCode: exited.promise, showErrorBox, report };
}

test("the first failure is reported for a limited time, written down, shown and ends the app; a second is only mentioned", async () => {
  const folder = temporaryFolder();
  const { fatal, exitCode, showErrorBox, report } = appIn(folder);
  void fatal("startup", "no page");
  // Arrives while the first failure is still waiting for its report. The flag is set before that
  // wait, so this one is logged but not reported, written or shown.
  void fatal("unhandledRejection", "later");
  expect(await exitCode).toBe(1);
  expect(report).toHaveBeenCalledExactlyOnceWith("no page", "startup", 2000);
  // Anchored at both ends, so the file must hold exactly one line.
  expect(readFileSync(join(folder, "startup-error.log"), "utf8")).toMatch(
    /^\d{4}-\d\d-\d\dT[\d:.]+Z \[main\] fatal during startup: no page\n$/,
  );
  expect(showErrorBox).toHaveBeenCalledExactlyOnceWith("Tessary cannot start", "no page");
  expect(stderr).toHaveBeenLastCalledWith(
    "[main] fatal during unhandledRejection arrived while already handling one; dropping it: later",
  );
});

test("an automated run ends without a dialog, also when it can neither report nor write", async () => {
  const report = vi.fn().mockRejectedValue(new Error("offline"));
  const { fatal, exitCode, showErrorBox } = appIn("/nowhere", { KYR_AUTOMATED_RUN: "1" }, report);
  // An object without a prototype has no toString, so `String` throws and the fixed text is used.
  // Writing to the missing folder fails too and is passed over.
  void fatal("startup", Object.create(null));
  expect(await exitCode).toBe(1);
  expect(showErrorBox).not.toHaveBeenCalled();
  expect(stderr).toHaveBeenCalledWith(
    "[main] fatal during startup: [error could not be converted to a string]",
  );
});

test("a stage error has its cause's message", () => {
  const cause = new Error("No shell.");
  // `stage` is kept apart from the message, because the fatal path prefers it to the stage it is
  // called with.
  expect(new FatalStageError("user PATH resolution", cause)).toMatchObject({
    message: "No shell.",
    stage: "user PATH resolution",
    cause,
  });
});
