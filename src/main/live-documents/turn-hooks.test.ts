/*
 * Checks which canvas states let a turn save the document and sample the person's attention, using
 * stubs for the host. The table varies one field at a time from a visible markdown document.
 */
import type { CanvasContext } from "@kyr/desktop-protocol/records.ts";
import { expect, test, vi } from "vitest";
import { createTurnAttention, createTurnFlush } from "./turn-hooks.ts";

const MARKDOWN = { kind: "document", viewerKind: "markdown", visibility: { state: "visible" } };
/**
 * The spread is shallow, so a changed `visibility` replaces the whole object.
 */
const contextWith = (change: object) => () => ({ ...MARKDOWN, ...change }) as CanvasContext;

test.for<[object, { saves: boolean; samples: boolean }]>([
  [{}, { saves: true, samples: true }],
  [{ visibility: { state: "collapsed" } }, { saves: true, samples: false }],
  [{ visibility: { state: "background" } }, { saves: false, samples: false }],
  [{ viewerKind: "pdf" }, { saves: false, samples: true }],
  [{ version: 1 }, { saves: false, samples: false }],
  [{ kind: "page" }, { saves: false, samples: false }],
])("before a turn with a dirty document and %j", async ([change, expected]) => {
  const host = {
    canvasContext: contextWith(change),
    // Always dirty, so the context alone decides whether a save happens.
    dirtyOnScreen: async () => ({ docPath: "a.md", dirty: true }),
    saveOnScreen: vi.fn(async () => {}),
    // Never null, so a null sample means that the context was turned down.
    attentionOnScreen: async () => ({ tool: "drawing" }),
  };
  await createTurnFlush(host)("job");
  const samples = (await createTurnAttention(host)("job")) !== null;
  expect({ saves: host.saveOnScreen.mock.calls.length > 0, samples }).toEqual(expected);
});

test("a failing page stops the turn's flush, but not its attention", async () => {
  const fail = () => Promise.reject(new Error("gone"));
  const host = {
    canvasContext: contextWith({}),
    dirtyOnScreen: fail,
    saveOnScreen: fail,
    attentionOnScreen: fail,
  };
  // The flush passes on the failed look for edits, before it tries to save; attention turns its
  // failure into null.
  await expect(createTurnFlush(host)("job")).rejects.toThrow("gone");
  expect(await createTurnAttention(host)("job")).toBeNull();
});
