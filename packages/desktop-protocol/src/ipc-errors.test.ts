import { expect, test } from "vitest";
import { IpcError, markOutsideWorkspace, serializeIpcError } from "./ipc-errors.ts";
import { presentIpcError } from "./present-ipc-error.ts";

const failure = (fields: object) => Object.assign(new Error("No."), fields);

test.each([
  ["no", { code: "unknown", message: "no" }],
  [failure({ code: "ENOENT", path: "/a" }), { code: "not-found", message: "No.", path: "/a" }],
  [failure({ code: "EPERM", path: 7 }), { code: "permission-denied", message: "No." }],
  [failure({ code: "ENOTDIR" }), { code: "wrong-kind", message: "No." }],
  [
    markOutsideWorkspace(failure({ code: "ENOENT" })),
    { code: "outside-workspace", message: "No." },
  ],
  [Object.create(null), { code: "unknown", message: "[object Object]" }],
  [undefined, { code: "unknown", message: "undefined" }],
])("%s goes to the page as %j", (thrown, payload) => {
  expect(serializeIpcError(thrown, "sendPrompt")).toEqual({ ...payload, method: "sendPrompt" });
});

test.each([
  ["not-found", undefined, "Nothing is at this path."],
  ["permission-denied", "/a b", "This app is not allowed to open it (/a b)."],
  ["wrong-kind", "/a", "The path names a folder (/a)."],
  ["outside-workspace", "/a", "No."],
  ["unknown", "/a", undefined],
] as const)("a %s failure at %s is explained with %j", (code, path, detail) => {
  const error = new IpcError({ code, message: "No.", path });
  expect(presentIpcError(error).detail).toBe(detail);
});

test("any other failure shows its own text", () => {
  expect(presentIpcError(new Error("No."))).toEqual({ headline: "No." });
  expect(presentIpcError("no")).toEqual({ headline: "no" });
});

test("a failure is recognised after it was copied into the page", () => {
  const copy = Object.assign(new Error("No."), { name: "IpcError", code: "not-found" });
  expect(copy).toBeInstanceOf(IpcError);
  expect(presentIpcError(copy).headline).toBe("That file is not in this workspace.");
  expect(new Error("No.")).not.toBeInstanceOf(IpcError);
});
