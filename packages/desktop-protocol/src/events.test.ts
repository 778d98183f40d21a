import { expect, test } from "vitest";
import { DESKTOP_EVENT_MEMBERS, DESKTOP_EVENT_SCHEMA } from "./events.ts";

const agentId = "a";

test("there are 29 types of event", () => {
  const types = DESKTOP_EVENT_MEMBERS.map((member) => member.shape.type.value);
  expect(new Set(types).size).toBe(29);
});

test.each([
  [{ type: "fs-changed", agentId, root: "/r" }, true],
  [
    { type: "fs-changed", agentId, root: "/r", change: { docPath: "a", version: 1, origin: "x" } },
    false,
  ],
  [{ type: "external-document-open-requested", agentId, docPath: "", readOnly: true }, false],
  [{ type: "chat-overlay-changed", kind: null, unread: false }, true],
  [{ type: "document-conflict", agentId, docPath: "a", disk: "A".repeat(64) }, false],
  [{ type: "agent-updated", agent: { id: "a", title: "", workspaceRoot: "/r" } }, false],
  [{ type: "toString" }, false],
])("%j reaches a page: %s", (event, accepted) => {
  expect(DESKTOP_EVENT_SCHEMA.safeParse(event).success).toBe(accepted);
});

test("members that the event doesn't have are dropped", () => {
  expect(DESKTOP_EVENT_SCHEMA.parse({ type: "save-requested", more: 1 })).toEqual({
    type: "save-requested",
  });
});
