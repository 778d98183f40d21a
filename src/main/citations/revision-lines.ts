import type { BlockRevision } from "@kyr/agent-runtime/citations/located-block.ts";

/** How much of a tracked change's text is passed to the judge. */
const MAX_REVISION_TEXT_CHARS = 160;
/** The same for its author, its type and the values of properties. */
const MAX_REVISION_FIELD_CHARS = 80;
/** The most characters of changes that are listed one by one. */
const MAX_REVISION_RECORD_CHARS = 6000;
/** How many authors of the other changes are named. */
const MAX_TALLIED_AUTHORS = 5;

const REVISION_NAMES: ReadonlyMap<string, string> = new Map([
  ["ins", "insertion"],
  ["del", "deletion"],
  ["rPrChange", "formatting change"],
  ["pPrChange", "paragraph formatting change"],
]);

const REWORDING = ["ins", "del"];
const FORMATTING = ["rPrChange", "pPrChange"];

/** Says in a few lines which tracked changes a block has. */
export function revisionStatus(revisions: readonly BlockRevision[]): string {
  if (revisions.length === 0) return "This block has no tracked changes.";
  const opening = revisions.some(({ type }) => REWORDING.includes(type))
    ? "This block has tracked changes; its insertions and deletions are shown inline as {++inserted++} and {--deleted--}."
    : "This block has tracked changes, none of which changed its wording.";
  return `${opening} Its tracked changes:\n${revisionLines(revisions)}`;
}

/** One line for each change while there is room, and one that counts the others. */
export function revisionLines(revisions: readonly BlockRevision[]): string {
  const lines: string[] = [];
  let length = 0;
  for (const revision of revisions) {
    const line = revisionLine(revision);
    length += line.length + 1;
    if (length > MAX_REVISION_RECORD_CHARS) break;
    lines.push(line);
  }
  const others = revisions.slice(lines.length);
  if (others.length > 0) lines.push(`- and ${others.length} more not listed: ${tally(others)}`);
  return lines.join("\n");
}

function revisionLine({ type, author, date, text, properties = [] }: BlockRevision): string {
  const name = REVISION_NAMES.get(type) ?? inert(type, MAX_REVISION_FIELD_CHARS);
  const day = date ? `, ${inert(date.slice(0, 10), MAX_REVISION_FIELD_CHARS)}` : "";
  const shownText = inert(text ?? "", MAX_REVISION_TEXT_CHARS);
  const quote = shownText && `: "${shownText}"`;
  const changes = properties
    .map(({ property, before, after }) => {
      const [name, from, to] = [property, before, after].map((value) =>
        inert(value, MAX_REVISION_FIELD_CHARS),
      );
      return `${name} ${from} → ${to}`;
    })
    .join(", ");
  const formatting = FORMATTING.includes(type)
    ? ` (wording unchanged${changes && `; ${changes}`})`
    : "";
  return `- ${name} by ${authorOf(author)}${day}${quote}${formatting}`;
}

function authorOf(author: string | undefined): string {
  return inert(author ?? "", MAX_REVISION_FIELD_CHARS) || "an unknown author";
}

/** Counts the changes of the authors who made the most. */
function tally(revisions: readonly BlockRevision[]): string {
  const byAuthor = Map.groupBy(revisions, ({ author }) => authorOf(author));
  const ranked = [...byAuthor].sort(([, a], [, b]) => b.length - a.length);
  const named = ranked
    .slice(0, MAX_TALLIED_AUTHORS)
    .map(([author, { length }]) => `${length} by ${author}`)
    .join(", ");
  const unnamed = ranked.length - MAX_TALLIED_AUTHORS;
  return unnamed > 0 ? `${named}, and ${unnamed} other author(s)` : named;
}

/**
 * Sanitizes a value from a document so that it can't be mistaken for the surrounding text: one
 * line, no square brackets, and cut when it is longer than `max` characters.
 */
function inert(value: string, max: number): string {
  const text = value
    .replace(/[\p{Cc}\p{Zl}\p{Zp}\s]+/gu, " ")
    .replaceAll("[", "(")
    .replaceAll("]", ")")
    .trim();
  return text.length <= max ? text : `${text.slice(0, max)}…`;
}
