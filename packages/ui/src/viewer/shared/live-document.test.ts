/*
 * Checks how requests about a live document are answered from a mounted viewer, and when such a
 * document is announced. The cases share one PDF entry and one set of live operations. `handle`
 * carries those operations and `bare` does not, which separates the requests that need them from
 * those that don't.
 */
import { expect, test, vi } from "vitest";
import { liveDocumentAnnouncement, serveLiveDocumentRequest } from "./live-document.ts";
import type { MountedDocument } from "./mounted.ts";
import type { LiveOps } from "./viewer-handle.ts";

const entry: MountedDocument = { agentId: "job", docPath: "lease.pdf", docKind: "pdf" };
const exported = { bytes: new Uint8Array([1]), version: 2 };
const live: LiveOps = {
  isDirty: () => true,
  readBytes: async () => exported,
  markSaved: vi.fn(),
  noteUnsaved: vi.fn(),
};
const bare = { showCitation: async () => {}, destroy() {} };
const handle = { ...bare, live };

// The rows follow the order of the checks in `serveLiveDocumentRequest`, and each one gets past
// the checks before its own. The third uses `attention` to show that a historical version is
// refused even for a request that needs no live operations.
test.each([
  ["dirty", null, "no document is mounted in the viewer"],
  ["dirty", { handle, entry: null }, "belongs to no open document"],
  ["attention", { handle, entry: { ...entry, version: 2 } }, 'version 2 of "lease.pdf"'],
  ["readBytes", { handle: bare, entry }, "the open pdf viewer offers no live document operations"],
  ["evaluate", { handle, entry }, "cannot run operations against its engine"],
] as const)("refuses %s (case %#)", async (op, mounted, message) => {
  const request = { id: "1", op, source: "" };
  await expect(serveLiveDocumentRequest(mounted, request)).rejects.toThrow(message);
});

test("serves the steps of a save, and attention even without live operations", async () => {
  const mounted = { handle, entry };
  expect(await serveLiveDocumentRequest(mounted, { id: "1", op: "dirty" })).toBe(true);
  // `toBe` compares identity: the viewer's export has to come through as the same object, not a
  // copy.
  expect(await serveLiveDocumentRequest(mounted, { id: "2", op: "readBytes" })).toBe(exported);
  const saved = serveLiveDocumentRequest(mounted, { id: "3", op: "markSaved", version: 2 });
  expect(await saved).toBeNull();
  expect(live.markSaved).toHaveBeenCalledWith(2);
  const attention = serveLiveDocumentRequest({ handle: bare, entry }, { id: "4", op: "attention" });
  expect(await attention).toBeNull();
});

test("only a current, writable, live document is announced", () => {
  expect(liveDocumentAnnouncement(entry, live)?.capabilities).toEqual(["current-bytes"]);
  // Version 0 is falsy yet still marks a historical revision, so a plain truthiness test would
  // fail here.
  expect(liveDocumentAnnouncement({ ...entry, version: 0 }, live)).toBeNull();
  expect(liveDocumentAnnouncement({ ...entry, readOnly: true }, live)).toBeNull();
  expect(liveDocumentAnnouncement(entry, undefined)).toBeNull();
});
