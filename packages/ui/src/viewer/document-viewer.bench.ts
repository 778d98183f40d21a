/*
 * Compares typing one sentence into a large text with and without the `bare` parameter, once under
 * a .txt name and once under a .md name. The built page is shared by all runs, so it is closed
 * only after the last comparison.
 */
import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import { buildPage } from "../testing/built-page.ts";

const SENTENCE = "The landlord keeps the premises in good repair, subject to reasonable wear. ";

const largeText = await buildPage(join(import.meta.dirname, "testing"), "large-text.html");

/** Opens the large text, and returns the function that types a sentence into it. */
async function typist(query: string) {
  // Opening and focusing are done before the function is returned, so a call of it does nothing
  // but type.
  const page = await largeText.open(query);
  await page.getByRole("textbox").focus();
  return () => page.keyboard.type(SENTENCE);
}

for (const file of ["a.txt", "a.md"]) {
  await compare({
    name: `keystrokes in ${file} of 5 MB against the bare editor library`,
    limit: 2,
    subject: await typist(`?file=${file}`),
    baseline: await typist(`?file=${file}&bare`),
  });
}
await largeText.close();
