/*
 * Checks that the link targets built from a document's name, page, block or lines are read back as
 * the same place, whatever characters the name contains.
 */
import { parseWorkspaceCitation } from "@kyr/agent-protocol/citation-link.ts";
import { expect, test } from "vitest";
import {
  blockTarget,
  documentOfTarget,
  linesTarget,
  linkAdvice,
  shortIds,
} from "./citation-target.ts";

test.each([
  "contracts/lease.pdf",
  "Q3 (final) 100%.pdf",
  "a#b&c=d:e.pdf",
  "[draft] <x> | `y` \\ \u00a0.pdf",
  "Übersicht – 契約.pdf",
  "#1.pdf",
])("a citation of %s is read back as it was meant", (name) => {
  const target = blockTarget(name, 2, "1a2b3c4d");
  // Left as they are, spaces, brackets or a pipe could end the link or split a table's cell.
  expect(target).not.toMatch(/[\s()<>|]/);
  // The index 2 counts from 0, while the page in a citation counts from 1.
  expect(parseWorkspaceCitation(target)).toMatchObject({
    document: { documentId: name },
    page: 3,
    block: "1a2b3c4d",
  });
  expect(documentOfTarget(target)).toBe(name);
  expect(parseWorkspaceCitation(linesTarget(name, 4, 9)).lines).toEqual({ start: 4, end: 9 });
});

test("documents elsewhere are known by their whole path", () => {
  const target = blockTarget("/home/anna/a (1).pdf", 2, "1a2b3c4d");
  expect(target).toBe("/home/anna/a%20%281%29.pdf#page=3&block=1a2b3c4d");
  const earlier = "document:///home/anna/a%20%281%29.pdf#page=3&block=1a2b3c4d";
  // The bare path has nothing to decode and comes back unchanged.
  for (const text of [target, earlier, "/home/anna/a (1).pdf"]) {
    expect(documentOfTarget(text)).toBe("/home/anna/a (1).pdf");
  }
});

test("ids that begin alike stay whole", () => {
  // The first two share "01234567", so neither is shortened; the third has its first 8 digits to
  // itself.
  const [a, b, c] = ["0123456789abcdef", "01234567ffffffff", "fedcba9876543210"];
  expect(shortIds([a!, b!, c!])).toEqual([a, b, "fedcba98"]);
});

test("a new document is linked where the person can't find it otherwise", () => {
  const [, label, target] = /\[(.*)\]\((\S+)\)$/.exec(
    linkAdvice("/state/job 1/Letter [2] (new).docx"),
  )!;
  expect(label).toBe("Letter 2 (new).docx");
  expect(documentOfTarget(target!)).toBe("/state/job 1/Letter [2] (new).docx");
  // A relative name gets no advice, nor does an HTML page, even with an absolute path.
  for (const name of ["letters/new.docx", "/state/job-1/page.html"])
    expect(linkAdvice(name)).toBe("");
});
