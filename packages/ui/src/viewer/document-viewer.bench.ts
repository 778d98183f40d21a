import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { chromium } from "playwright-core";
import { build, preview } from "vite";
import { findChromium } from "../../../../platform/shell/src/find-chromium.mjs";

const SENTENCE = "The landlord keeps the premises in good repair, subject to reasonable wear. ";

const root = join(import.meta.dirname, "testing");
const options = {
  root,
  configFile: join(import.meta.dirname, "../../../../vite.config.ts"),
  logLevel: "error",
  build: { outDir: temporaryFolder(), rolldownOptions: { input: join(root, "large-text.html") } },
} as const;
await build(options);
const server = await preview({ ...options, preview: { port: 0 } });
const browser = await chromium.launch({ executablePath: findChromium() });

/** Opens the large text, and returns the function that types a sentence into it. */
async function typist(query: string) {
  const page = await browser.newPage();
  await page.goto(`${server.resolvedUrls?.local[0]}large-text.html?${query}`);
  await page.getByRole("textbox").focus();
  return () => page.keyboard.type(SENTENCE);
}

for (const file of ["a.txt", "a.md"]) {
  await compare({
    name: `keystrokes in ${file} of 5 MB against the bare editor library`,
    limit: 2,
    subject: await typist(`file=${file}`),
    baseline: await typist(`file=${file}&bare`),
  });
}
await browser.close();
await server.close();
