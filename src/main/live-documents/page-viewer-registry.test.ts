import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { createPageViewerRegistry } from "./page-viewer-registry.ts";

function setUp() {
  const framed = new Set(["p", "q"]);
  // Being async turns a script's throw into a rejection, which the source's catch needs to add its
  // own message.
  const frame = { runScript: async (source: string) => runInNewContext(source) };
  const registry = createPageViewerRegistry({
    frameFor: (pageId) => (framed.has(pageId) ? frame : undefined),
    aiAuthor: () => undefined,
  });
  const announce = (pageId: string, docPath: string, kind: "pdf" | "inkwright" = "pdf") =>
    registry.announce("job", { pageId, docPath, kind });
  return { registry, announce, framed };
}

test("a viewer keeps its id when announced again, and ids are never used twice", () => {
  const { registry, announce } = setUp();
  announce("p", "a");
  announce("p", "b");
  announce("q", "a");
  expect(announce("p", "a", "inkwright")).toBe("page-viewer-1");
  expect(registry.sources()[0]?.current()).toMatchObject({
    announcement: { kind: "inkwright" },
    generation: 2,
  });
  // This drops viewers 1 and 2 but not the counter, so the next one gets 4, behind q's 3.
  registry.withdraw("p");
  announce("p", "a");
  expect(registry.sources().map(({ id }) => id)).toEqual(["page-viewer-3", "page-viewer-4"]);
});

test("a page has a limited number of viewers at a time", () => {
  const { registry, announce } = setUp();
  const names = Array.from({ length: 20 }, (_, index) => `${index}.pdf`);
  for (const name of names) announce("p", name);
  // Paths are compared as text, so this counts as a 21st document, while "0.pdf" is already known
  // and passes.
  expect(() => announce("p", "./0.pdf")).toThrow("at most 20 documents");
  announce("p", "0.pdf");
  announce("q", "a.pdf");
  registry.withdraw("p", "0.pdf");
  announce("p", "./0.pdf");
  expect(registry.sources()).toHaveLength(21);
});

test("a viewer whose page has lost its bootstrap or its frame says so", async () => {
  const { registry, announce, framed } = setUp();
  announce("p", "a.pdf");
  const source = registry.sources()[0]!;
  const dirty = () => source.request({ id: "d1", op: "dirty" });
  await expect(dirty()).rejects.toThrow("its bootstrap is gone");
  await expect(source.evaluate?.({ source: "() => 1" })).rejects.toThrow("its bootstrap is gone");
  framed.delete("p");
  expect(source.current()).toBeNull();
  await expect(dirty()).rejects.toThrow('"a.pdf" is no longer on the canvas');
  // Attention is answered before the frame is looked up, so it works without one.
  expect(await source.request({ id: "d2", op: "attention" })).toBeNull();
});
