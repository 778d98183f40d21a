/*
 * Builds a DOCX of a chosen length whose text is computed from each paragraph's index, so the same
 * count gives the same words.
 */
import { docxOf, listItem, NUMBERING, paragraph, run } from "./docx-fixture.ts";

const WORDS =
  "the supplier shall deliver goods within thirty days of each order unless both parties agree otherwise in writing and pay all costs arising from any delay".split(
    " ",
  );

/** A contract of this many paragraphs, each of three formatted runs and some forty words, for benches. */
export function longDocument(paragraphs: number): Uint8Array {
  // Seed 1 gives 31, 33 and 37, which modulo the 26 words are 5, 7 and 11: "within days unless".
  // The closing space keeps the next run's first word apart.
  const words = (seed: number, count: number) =>
    `${Array.from({ length: count }, (_, at) => WORDS[(seed * 31 + at * at * (seed % 7) + at) % WORDS.length]).join(" ")} `;
  const body = Array.from({ length: paragraphs }, (_, index) => {
    const runs = [
      run(`Clause ${index}. ${words(index, 15)}`, '<w:sz w:val="22"/>'),
      run(words(index + 1, 3), '<w:b/><w:sz w:val="22"/>'),
      run(words(index + 2, 20), '<w:sz w:val="22"/>'),
    ];
    return index % 10 === 0 ? listItem(runs) : paragraph(runs, '<w:spacing w:after="120"/>');
  });
  return docxOf(body, { numbering: NUMBERING });
}
