/*
 * Checks the built gallery in a real browser. One site and one browser page are opened before the
 * tests and shared by them. The first test reads the built stylesheet from disk; the others visit
 * each component's page in both directions, and collect what the browser logs along with what axe
 * finds.
 */
import { globSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { AxeResults } from "axe-core";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openBuiltGallery } from "./built-gallery.ts";

/**
 * Found on disk because the tests' names are needed before the site is built. `box.gallery.tsx`
 * gives `box`, the same name that the stage looks up.
 */
const PAGES = globSync(join(import.meta.dirname, "../../*/src/**/*.gallery.tsx")).map((file) =>
  basename(file, ".gallery.tsx"),
);
const AXE = createRequire(import.meta.url).resolve("axe-core/axe.min.js");
const QUIET_REACT = fileURLToPath(import.meta.resolve("@kyr/test-kit/without-render-timeline.ts"));

let gallery: Awaited<ReturnType<typeof openBuiltGallery>>;
/** Shows one example page after the other. */
let page: Page;
/** What the page has logged since the running test began. */
const complaints: string[] = [];

beforeAll(async () => {
  gallery = await openBuiltGallery();
  page = await gallery.browser.newPage();
  // Some pages have tens of thousands of options. The tests have a limit of their own.
  page.setDefaultTimeout(0);
  // An init script runs before a page's own scripts on every later navigation, so adding it once
  // covers all tests.
  await page.addInitScript({ path: QUIET_REACT });
  page.on("console", (message) => {
    if (["error", "warning"].includes(message.type())) complaints.push(message.text());
  });
  page.on("pageerror", (error) => complaints.push(error.message));
});

// `gallery` is still undefined when the build failed in `beforeAll`.
afterAll(() => gallery?.close());

test("the built page has one stylesheet with one block for each layer, atomic rules first", () => {
  const [sheet, ...others] = globSync(join(gallery.folder, "assets/*.css"));
  expect(others).toEqual([]);
  const css = readFileSync(sheet ?? "", "utf8");
  expect(css).toMatch(/^@layer gallery, plu;/);
  const layers = css.matchAll(/@layer ([\w-]+)\s*\{(?=\s*(.{0,7}))/g);
  expect(Array.from(layers, ([, name, start]) => [name, start])).toEqual([
    ["gallery", expect.any(String)],
    ["plu", "@layer "],
    ["plu-reset", expect.any(String)],
    ["plu-base", ".plu-b0"],
    ["plu-variants", ".plu-v0"],
    ["plu-compound-variants", ".plu-c0"],
  ]);
});

describe.each(PAGES)("the gallery's %s", (name) => {
  test.each(["dir=ltr&theme=all", "dir=rtl&theme=base-light"])(
    "renders without complaint and for everyone, %s",
    async (settings) => {
      // Emptied in place, since the listeners registered in `beforeAll` keep pushing to this same
      // array.
      complaints.length = 0;
      await page.goto(`${gallery.stage}?page=${name}&${settings}`);
      // The stage loads its page's module before it renders, so axe would otherwise examine an
      // empty document.
      await page.locator("[data-example]").first().waitFor();
      await page.addScriptTag({ path: AXE });
      const { violations }: AxeResults = await page.evaluate("axe.run()");
      const found = violations.flatMap(({ id, nodes }) =>
        nodes.map(({ html }) => `${id}: ${html}`),
      );
      // Compared as one list, so that a failure prints the messages and the offending HTML.
      expect([...complaints, ...found]).toEqual([]);
    },
  );
});
