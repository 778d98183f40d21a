import { compare } from "@kyr/test-kit/bench.ts";
import { asNewerVersion } from "./newer-version.ts";
import { parseXml } from "./parse.ts";

const PARAGRAPHS = 5000;
const WORDS = 60;

/** A long document in which most paragraphs, but not all, have the name of a party. */
function documentWith(party: string): string {
  const paragraphs = Array.from({ length: PARAGRAPHS }, (_, index) => {
    const words = Array.from({ length: WORDS }, (_, at) => `term${(index * 31 + at * 17) % 997}`);
    const name = index % 20 === 0 ? "party" : party;
    return `<w:p><w:r><w:t>The ${name} ${words.join(" ")} ${index}</w:t></w:r></w:p>`;
  });
  return `<w:body xmlns:w="urn:w">${paragraphs.join("")}</w:body>`;
}

const earlier = parseXml(documentWith("Contractor"));
const newer = documentWith("Supplier");

await compare({
  name: "taking in a document in which others have replaced a name everywhere, against reading it",
  limit: 40,
  subject: () => void asNewerVersion(earlier, parseXml(newer)),
  baseline: () => void parseXml(newer),
});
