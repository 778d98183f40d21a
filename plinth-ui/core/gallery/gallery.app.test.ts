import { globSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, join } from "node:path";
import type { AxeResults } from "axe-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openBuiltGallery } from "./built-gallery.ts";

const PAGES = globSync(join(import.meta.dirname, "../../*/src/**/*.gallery.tsx")).map((file) =>
  basename(file, ".gallery.tsx"),
);
const AXE = createRequire(import.meta.url).resolve("axe-core/axe.min.js");

let gallery: Awaited<ReturnType<typeof openBuiltGallery>>;

beforeAll(async () => {
  gallery = await openBuiltGallery();
});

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
      const page = await gallery.browser.newPage();
      const complaints: string[] = [];
      page.on("console", (message) => {
        if (["error", "warning"].includes(message.type())) complaints.push(message.text());
      });
      page.on("pageerror", (error) => complaints.push(error.message));
      await page.goto(`${gallery.stage}?page=${name}&${settings}`);
      await page.locator("[data-example]").first().waitFor();
      await page.addScriptTag({ path: AXE });
      const { violations }: AxeResults = await page.evaluate("axe.run()");
      const found = violations.flatMap(({ id, nodes }) =>
        nodes.map(({ html }) => `${id}: ${html}`),
      );
      expect([...complaints, ...found]).toEqual([]);
      await page.close();
    },
  );
});
