/*
 * Checks the sentence shown for a failure: a known code gets the app's own words with the path,
 * while a plain error keeps its message.
 */
import { IpcError } from "@kyr/desktop-protocol/ipc-errors.ts";
import { expect, test } from "vitest";
import { errorMessage } from "./error-message.ts";

test("a folder that is gone is told in words, and not as the system's error", () => {
  const message = "ENOENT: no such file or directory, scandir '/stick'";
  const gone = new IpcError({ code: "not-found", message, path: "/stick" });
  expect(errorMessage(gone)).toBe("Nothing is at this path (/stick).");
  expect(errorMessage(new Error("Sign in first."))).toBe("Sign in first.");
});
