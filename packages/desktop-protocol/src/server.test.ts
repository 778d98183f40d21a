/*
 * Drives the desktop server through a transport that only captures its handler, so a call here
 * takes the path of a page's call: table lookup, argument check, then the method. The API behind
 * it echoes its arguments, so each answer shows what the check let through. Calls that must fail
 * are judged by the message they reject with.
 */
import { expect, test } from "vitest";
import type { DesktopApi } from "./methods.ts";
import { createDesktopServer, type InvokeHandler } from "./server.ts";

/** Serves calls with an API whose methods return their own arguments. */
function serve(...methods: (keyof DesktopApi)[]) {
  // Registration happens inside createDesktopServer, so the handler is set before the returned
  // function can be called.
  let handler: InvokeHandler | undefined;
  const api = Object.fromEntries(methods.map((name) => [name, async (...args: unknown[]) => args]));
  createDesktopServer(api as unknown as DesktopApi, { onInvoke: (given) => (handler = given) });
  return (method: string, ...args: unknown[]) => handler!("page", method, args);
}

test.each([
  ["sendPrompt", ["a", "Hello"]],
  ["deskListing", ["/home/ada"]],
  ["openExternalLink", ["https://a.example"]],
  ["saveOpenDocument", []],
  ["setSelectedAgent", []],
  ["mountViewerDocument", [0, "a", "b.pdf", "key", undefined]],
  ["setAgentModel", ["a", "model"]],
  ["createAgent", [{ title: "Read", sampleAgreement: true }]],
  ["createAgent", [{ title: "Read" }]],
] as const)("%s takes %j", async (method, args) => {
  const answer = await serve(method)(method, ...args);
  // Only as many values as were sent are compared, so trailing ones that the check adds don't
  // matter.
  expect((answer as unknown[]).slice(0, args.length)).toEqual(args);
});

test.each([
  ["sendPrompt", ["a"]],
  ["sendPrompt", ["a", "Hello", "again"]],
  ["openExternalLink", [""]],
  ["setSandboxPreferences", [{ certificateService: true, other: 1 }]],
  ["createAgent", [{ title: "Read", workspaceRoot: "/a", documents: ["/b"] }]],
  ["createAgent", [{ title: "Read", workspaceRoot: "/a", sampleAgreement: true }]],
  ["createAgent", [{ title: "Read", documents: [] }]],
  ["mountViewerDocument", [0, "a", "b.pdf", "key", undefined, -1]],
  ["mountViewerDocument", [0, "a", "b.pdf", "key", undefined, 1.5]],
  ["connectOllama", [""]],
  ["connectOllama", ["x".repeat(2049)]],
] as const)("%s refuses %j", async (method, args) => {
  // The final dot demands at least one character of explanation after the colon.
  await expect(serve(method)(method, ...args)).rejects.toThrow(
    new RegExp(`^invalid arguments for ${method}: .`),
  );
});

test("the method gets the checked arguments, not the raw ones", async () => {
  const settings = {
    tavriApiBaseUrl: " https://api.example/ ",
    authServerUrl: "https://api.example",
  };
  expect(await serve("setDeveloperSettings")("setDeveloperSettings", settings)).toEqual([
    { tavriApiBaseUrl: "https://api.example", authServerUrl: "https://api.example" },
  ]);
});

// A plain object inherits "constructor", so looking on the API before the table would find a
// function. "signOut" passes the table and the check, then finds no member, since only getChat is
// served.
test.each([
  ["constructor", "unknown method: constructor"],
  ["signOut", "method signOut is declared but not implemented on this DesktopApi"],
])("%s fails with its own message", async (method, message) => {
  await expect(serve("getChat")(method)).rejects.toThrow(message);
});
