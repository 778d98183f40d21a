// Runs after each installation of packages. Mends a fault of pdf.js in all its copies that are used.
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

const WORKERS = ["legacy/build/pdf.worker.mjs", "build/pdf.worker.min.mjs"];

const NOTICE = "/* Changed for Tessary by scripts/mend-pdfjs.mjs. */\n";

/**
 * A PDF may say what the characters of a font mean, and TeX then lists only those that the font's own
 * names leave open. pdf.js ignores these names as soon as there is a list, which loses "fi" and "fl".
 * With this change it fills the gaps of the list from them. The pattern fits minified code, too.
 */
const FAULT =
  /(function adjustType1ToUnicode\((\w+),.*?)if ?\(\2\.hasIncludedToUnicodeMap\) ?(?:\{\s*return;\s*\}|return;)(.*?)\2\.toUnicode\.amend\((\w+)\)/s;
const MENDED =
  "$1$3$2.hasIncludedToUnicodeMap ? ($2.fallbackToUnicode ??= $4) : $2.toUnicode.amend($4)";

const pdfjs = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
for (const worker of WORKERS) {
  const file = join(pdfjs, worker);
  const code = readFileSync(file, "utf8");
  if (code.startsWith(NOTICE)) continue;
  if (!FAULT.test(code)) throw new Error(`${file} has changed: does it still need mending?`);
  writeFileSync(file, NOTICE + code.replace(FAULT, MENDED));
}
