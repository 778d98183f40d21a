/*
 * Drives RequestRules over a real DevToolsConnection whose two ends are in-memory streams, so the
 * test reads the posted commands and plays the browser by writing a detach event.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { DevToolsConnection } from "./devtools.ts";
import { RequestRules } from "./request-rules.ts";

test("a new rule is seen to the targets that are still there", async () => {
  const [output, input] = [new PassThrough({ encoding: "utf8" }), new PassThrough()];
  const connection = new DevToolsConnection(output, input);
  const rules = new RequestRules(
    () => [],
    () => undefined,
  );
  const frames = {
    mayLoad: () => true,
    loadFailed: () => {},
    originOf: () => "null",
    pageIdOf: () => undefined,
  };
  const [page, canvas] = [connection.session("page"), connection.session("canvas")];
  for (const session of [page, canvas]) rules.apply(session, frames);
  // Discards the Fetch.enable commands that apply posted for both sessions, leaving only those of
  // setCompleted to be read below.
  output.read();

  input.write(
    `${JSON.stringify({ method: "Target.detachedFromTarget", params: { sessionId: "canvas" } })}\0`,
  );
  // The rules drop a session in a callback on this same promise, so the rule must not be set
  // before it settles.
  await canvas.closed;
  rules.setCompleted("https://outside.example/", () => {});
  const seen = String(output.read()).split("\0").filter(Boolean);
  expect(seen.map((message) => JSON.parse(message).sessionId)).toEqual(["page"]);
});
