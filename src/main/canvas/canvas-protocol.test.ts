/*
 * Tests how canvas pages are stored, wrapped and served, using a real store and the real protocol
 * handler but a map in place of the disk. A page is registered first and then fetched by its
 * address, so embedding, wrapping and response headers are exercised together. The remaining tests
 * call the wrapper, the palette reader and the store directly for their edge cases.
 */
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { RequestHandler } from "@kyr/shell/session.ts";
import { expect, test } from "vitest";
import { wrapCanvasPageHtml } from "./canvas-page.ts";
import { CANVAS_CSP, installCanvasProtocol } from "./canvas-protocol.ts";
import { createCanvasStore, registerCanvasPage } from "./canvas-store.ts";
import { paletteBlock } from "./canvas-stylesheet.ts";

/**
 * The fake session only collects the handler, which get then calls with a bare URL. A file missing
 * from the map makes the read reject, like a file that is gone from disk.
 */
function serve(files = new Map<string, string>()) {
  const store = createCanvasStore();
  const handlers: RequestHandler[] = [];
  installCanvasProtocol(
    { handleScheme: (_, handler) => void handlers.push(handler) },
    store,
    async (root, name) => {
      const content = files.get(`${root}/${name}`);
      if (content === undefined) throw new Error("gone");
      return Buffer.from(content);
    },
  );
  return { store, get: (url: string) => handlers[0]!({ url }) };
}

test("a page is served at the root of its own origin, and nowhere else", async () => {
  const { store, get } = serve();
  const { url } = registerCanvasPage(store, "<p>Hello", "Greeting");
  // The host is the page's id: 24 random bytes written as 48 hex digits.
  expect(url).toMatch(/^kyr-canvas:\/\/[0-9a-f]{48}\/$/);
  // The query and fragment are not part of the path, so this address still counts as the root.
  expect(await get(`${url}?a#b`)).toMatchObject({
    status: 200,
    headers: { "Content-Security-Policy": CANVAS_CSP },
    body: expect.stringMatching(/<p>Hello$/),
  });
  expect(await get(`${url}x`)).toEqual({ status: 404 });
  store.clear();
  expect(await get(url)).toEqual({ status: 404 });
});

test("a page has its documents as they are when it is loaded, and only those that it was given", async () => {
  const files = new Map([
    ["/job/Q&A.pdf", "first"],
    ["/job/.env", "secret"],
  ]);
  const { store, get } = serve(files);
  const element = (name: string, content: string) =>
    `<script id="a" data-kyr-document="${name}">${btoa(content)}</script>`;
  // Each filled element costs memory, so one with a text of its own stays as it is.
  const others = element(".env", "a guess") + element("Q&amp;A.pdf", "another");
  // Only the first element may change. The file ".env" exists but is not among the page's names,
  // so its element must come back untouched.
  const html = (answer: string) => element("Q&amp;A.pdf", answer) + others;
  const embedded = { agentId: "job", root: "/job", names: ["Q&A.pdf"] };
  const { pageId, url } = registerCanvasPage(store, html(""), "Answers", embedded);
  const body = async () => String((await get(url)).body);
  expect(await body()).toContain(html("first"));

  files.set("/job/Q&A.pdf", "second");
  expect(await body()).toContain(html("second"));
  // The record of served revisions is replaced with each load, so it holds the second content and
  // not the first.
  expect([...store.get(pageId)!.served!]).toEqual([
    ["/job/Q&A.pdf", revisionOf(Buffer.from("second"))],
  ]);
  // With the file gone, the page still loads: its element stays unfilled and no revision is
  // recorded.
  files.clear();
  expect(await body()).toContain(html(""));
  expect(store.get(pageId)!.served!.size).toBe(0);
});

// The ellipsis marks where the script and stylesheet go. "<header>" must not pass for a head, nor
// may a head inside a comment or script. For the unclosed "<head", the search for ">" gives -1,
// and adding 1 puts the cut at 0, the very start.
test.for([
  ["<p>$&", "<!doctype html>…<p>$&"],
  [' <!DOCTYPE x><HEAD lang="de"><title>', '<!doctype html><HEAD lang="de">…<title>'],
  ["<header>", "<!doctype html>…<header>"],
  ["<head", "<!doctype html>…<head"],
  [
    "<!-- a > b --><html lang=de>\n<head>x",
    "<!doctype html><!-- a > b --><html lang=de>\n<head>…x",
  ],
  ["<!-- no <head> --><p>", "<!doctype html>…<!-- no <head> --><p>"],
  ['<script>w("<head><title>")</script>', '<!doctype html>…<script>w("<head><title>")</script>'],
])("the additions to %s are those of %s", ([html, expected]) => {
  expect(wrapCanvasPageHtml(html!, "id").replace(/<script>.*<\/style>/s, "…")).toBe(expected);
});

test("the palette is renamed, references included, and must be complete", () => {
  // The count sits on the minimum of 20 properties: 20 pass and 19 throw. The plain "top"
  // declaration must be left out.
  const block = (count: number) => `.dark {\n${"  --a-1: var(--b) ;\n".repeat(count)}  top: 0;\n}`;
  expect(paletteBlock(".dark", block(20))).toBe(
    Array(20).fill("  --kyr-a-1: var(--kyr-b);").join("\n"),
  );
  expect(() => paletteBlock(".dark", block(19))).toThrow("incomplete .dark block");
  // The leading space keeps any line from starting with ".dark {", so the block isn't found at
  // all.
  expect(() => paletteBlock(".dark", ` ${block(20)}`)).toThrow("missing .dark block");
});

test("every property that the stylesheet uses is defined", () => {
  const page = wrapCanvasPageHtml("", "id");
  const used = new Set(page.match(/(?<=var\()--kyr-[a-z-]+/g));
  expect(used.size).toBeGreaterThan(20);
  expect([...used].filter((name) => !page.includes(`${name}:`))).toEqual([]);
});

test("pages can't fill the memory of the app", () => {
  const store = createCanvasStore(10);
  store.put("12345", "a");
  // Five characters are stored, and six more would make 11 against a limit of 10. The refused page
  // must not be counted, or the next five would no longer fit.
  expect(() => store.put("678901", "b")).toThrow("as many pages as it can");
  store.put("67890", "c");
});
