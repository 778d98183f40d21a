// Runs after each installation of packages. Mends faults of pdf.js in all its copies that are used.
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

const WORKERS = ["legacy/build/pdf.worker.mjs", "build/pdf.worker.min.mjs"];

const NOTICE = "/* Changed for Tessary by scripts/mend-pdfjs.mjs. */\n";

/** Each fault with the code that takes its place. The patterns fit minified code, too. */
const FAULTS = [
  // A PDF may say what the characters of a font mean, and TeX then lists only those that the font's
  // own names leave open. pdf.js ignores these names as soon as there is a list, which loses "fi" and
  // "fl". With this change it fills the gaps of the list from them.
  {
    fault:
      /(function adjustType1ToUnicode\((\w+),.*?)if ?\(\2\.hasIncludedToUnicodeMap\) ?(?:\{\s*return;\s*\}|return;)(.*?)\2\.toUnicode\.amend\((\w+)\)/s,
    mended:
      "$1$3$2.hasIncludedToUnicodeMap ? ($2.fallbackToUnicode ??= $4) : $2.toUnicode.amend($4)",
  },
  // pdf.js collects the characters of Arabic and Hebrew from left to right and reverses the whole text
  // afterwards. The letters of a ligature are in reading order, so they are reversed here beforehand.
  {
    fault:
      /(saveLastChar\((\w+)\)\) ?\{[^}]*\}\s*(?:if \(!intersector\) \{\s*|\w+\|\|)\w+\.str\.push\()\2\)/,
    mended: String.raw`$1/^[\u0590-\u08ff]{2,}$/.test($2) ? [...$2].reverse().join("") : $2)`,
  },
];

const pdfjs = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
for (const worker of WORKERS) {
  const file = join(pdfjs, worker);
  const code = readFileSync(file, "utf8");
  const isMended = code.startsWith(NOTICE);
  let changed = isMended ? code : NOTICE + code;
  for (const { fault, mended } of FAULTS) {
    if (!isMended && !fault.test(code)) {
      throw new Error(`${file} has changed: does it still need mending?`);
    }
    changed = changed.replace(fault, mended);
  }
  if (changed !== code) writeFileSync(file, changed);
}
